import { html } from '../../../src/kernel/html.ts';
import { rowMarkup, slotMarkup } from '../../scripts/shared/showcase-markup.ts';
import { DASHBOARDS } from './dashboards.ts';
import { words } from './ledger.ts';

const [first] = DASHBOARDS;

/** Sample dashboards. The first one is there without a script. */
export const showcase = html`
  <section class="show" aria-label="ترقل بالأرقام">
    <div class="in-w">
      <div class="kd" id="kd" data-theme="light">
        <div class="kd-head" data-theme="dark">
          <div class="kd-tabs" id="kd-tabs" role="group" aria-label="لوحات نموذجية">
            ${DASHBOARDS.map(({ name }, at) => html`<button type="button" aria-pressed="${String(at === 0)}">${words(...name)}</button>`)}
          </div>
          <div class="kd-slot">${first && slotMarkup(first, 1)}</div>
        </div>
        <div class="kd-row">${first && rowMarkup(first)}</div>
      </div>
    </div>
    <script type="application/json" id="kd-data">${html.trusted(JSON.stringify(DASHBOARDS).replaceAll('<', '\\u003c'))}</script>
  </section>
`;
