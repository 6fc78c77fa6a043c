import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { cur, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { wClients } from './custody.ts';
import { type StorageSettings, TEMPS, type Temperature } from './storage.rules.ts';
import { dropStorageRates, saveStorageRates, wRates } from './storage-billing.ts';
import { clientName, inAndOut } from './storage-cells.ts';

/** The prices of storage: the company's own, and those of single clients. */

const CLASSES = Object.keys(TEMPS) as Temperature[];

/** The price fields. The form of a client lies above the one of the company, so their ids differ. */
const fields = (form: 'rd' | 'rc', { rates, handIn, handOut, min }: Partial<StorageSettings>, minimum: string): Html => {
  const price = (id: string, caption: string, value: number | undefined): Html =>
    fld(caption, inp(`${form}_${id}`, value ?? '', { type: 'number', min: 0 }));
  return html`
    <div class="fgrid">
      ${CLASSES.map((temp) => {
        const [ar, en] = TEMPS[temp];
        return price(temp, L(`تخزين ${ar} / منصة / يوم`, `${en} / pallet / day`), rates?.[temp]);
      })}
      ${price('in', L('مناولة دخول / منصة', 'Inbound handling / pallet'), handIn)}
      ${price('out', L('مناولة خروج / منصة', 'Outbound handling / pallet'), handOut)}
      ${price('min', minimum, min)}
    </div>
  `;
};

const entered = (form: 'rd' | 'rc'): StorageSettings => ({
  rates: { ambient: vn(`${form}_ambient`), chilled: vn(`${form}_chilled`), frozen: vn(`${form}_frozen`) },
  handIn: vn(`${form}_in`),
  handOut: vn(`${form}_out`),
  min: vn(`${form}_min`),
});

export function ratesTab(): Html {
  const clients = wClients().map((client) => ({ ...wRates(client.id), id: client.id, name: nm(client) }));
  const currency = cur() === 'SAR' ? 'بالريال' : `بعملة ${cur()}`;
  return html`
    <section class="panel" data-form>
      <header class="ph">
        <h2>${L('الأسعار الافتراضية', 'Default rates')}</h2>
        <small>
          ${L(
            `تُستخدم لكل عميل ليس له أسعار خاصة. ${currency} قبل الضريبة`,
            `Used for every client without special rates. ${cur()} excl. VAT`,
          )}
        </small>
      </header>
      ${fields('rd', S.settings.wms ?? {}, L('حد أدنى شهري للفاتورة', 'Monthly minimum invoice'))}
      <div class="row">
        <button class="btn primary" data-a="wmsratesave">${ico('check')}${L('حفظ', 'Save')}</button>
      </div>
    </section>
    <section class="panel">
      <header class="ph"><h2>${L('أسعار خاصة لعميل', 'Special client rates')}</h2></header>
      ${tbl(
        [
          { h: L('العميل', 'Client'), f: (client) => html`<b>${client.name}</b>` },
          { h: L('مبرد', 'Chilled'), n: true, f: ({ rates }) => M(rates.chilled) },
          { h: L('مجمد', 'Frozen'), n: true, f: ({ rates }) => M(rates.frozen) },
          { h: L('جاف', 'Ambient'), n: true, f: ({ rates }) => M(rates.ambient) },
          { h: L('دخول / خروج', 'In / out'), n: true, f: ({ handIn, handOut }) => inAndOut(fmt(handIn), fmt(handOut)) },
          { h: L('حد أدنى', 'Minimum'), n: true, f: ({ min }) => M(min) },
          {
            h: '',
            f: ({ own }) => (own ? html`<span class="tag gold">${L('خاص', 'Special')}</span>` : L('افتراضي', 'Default')),
          },
        ],
        clients,
        { click: 'wmsrateedit' },
      )}
    </section>
  `;
}

function clientRates(ct: string): void {
  const rates = wRates(ct);
  openModal({
    cls: 'mid',
    title: `${L('أسعار خاصة · ', 'Special rates · ')}${clientName(ct)}`,
    body: fields('rc', rates, L('حد أدنى شهري', 'Monthly minimum')),
    foot: html`
      <button class="btn primary" data-a="wmsratesave" data-id="${ct}">${ico('check')}${L('حفظ', 'Save')}</button>
      ${
        rates.own &&
        html`
          <button class="btn" data-a="wmsratedef" data-id="${ct}">
            ${L('العودة للأسعار الافتراضية', 'Back to default rates')}
          </button>
        `
      }
      ${closeButton()}
    `,
  });
}

export function install(): void {
  ACT.add('inv.view', { wmsrateedit: (row) => clientRates(idOf(row)) });
  ACT.add('inv.create', {
    wmsratesave(button) {
      const ct = idOf(button);
      finish(() => saveStorageRates(entered(ct ? 'rc' : 'rd'), ct), L('تم حفظ الأسعار', 'Rates saved'));
    },
    wmsratedef: (button) => finish(() => dropStorageRates(idOf(button))),
  });
}
