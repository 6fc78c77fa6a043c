/*
 * Keeps the operator's bookkeeping packages in the platform store: it adds the defaults, lists the
 * packages and edits them in a dialog. The table and the "new" button open the same form, and its
 * save button carries the package's id back to `savePackage`, which decides between changing and
 * adding. Form and reader are tied only by the `bp_` field names.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { uid } from '../../kernel/random.ts';
import { PLAT, type PlatformStore } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, tickedAfter, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { pAudit, savePlat } from '../../tenancy/stores.ts';
import { isClient } from '../clients.rules.ts';
import { type BookkeepingPackage, defaultPlans, SVC, svcOf } from '../packages.rules.ts';
import { bkSvcName, packages } from '../packages.ts';

/** The operator's bookkeeping packages: their table and editor. */

/** Adds the default packages to the operator's store, once. */
export function seedPackages(): void {
  const store = PLAT as PlatformStore;
  // The mark in the store, not the presence of packages, decides. Defaults are therefore never
  // added a second time, whatever has become of them since.
  if (store.bkSeeded) return;
  store.plans ??= [];
  // A package already stored under a default id wins: with `bk-m` present, only `bk-s` and `bk-l`
  // are added.
  const known = new Set(store.plans.map(({ id }) => id));
  store.plans.push(...defaultPlans().filter(({ id }) => !known.has(id)));
  store.bkSeeded = true;
  savePlat();
}

type PackageFields = Omit<BookkeepingPackage, 'id' | 'kind'>;

/** Changes the package with this id, or adds a new one. */
export function savePackage(id: string, fields: PackageFields): void {
  // Both checks come before the first change, so refused input leaves the store as it was. Only
  // the Arabic name is required, because `entered` uses it for a missing English one.
  if (!fields.ar) fail('اسم الباقة مطلوب', 'Plan name is required');
  if (!fields.services.length) fail('اختر خدمة واحدة على الأقل', 'Choose at least one service');

  const store = keep(PLAT as PlatformStore);
  store.plans ??= [];
  // An empty id, or one that no package has, finds nothing and leads to a new package.
  const known = packages().find((plan) => plan.id === id);
  // A known package keeps its id, because the subscribers refer to it by `bkPlan`. A new one gets
  // `bk-` and up to five characters of a random id.
  const plan = known ?? { id: `bk-${uid().slice(0, 5)}`, kind: 'bk' as const, ...fields };
  // The known object is changed in place and so keeps its position in the list. `keep` gets each
  // object before that object is changed: the store, then the package or the list.
  if (known) Object.assign(keep(known), fields);
  else keep(store.plans).push(plan);
  pAudit('plan', `bookkeeping ${plan.id}`);
}

/**
 * What the form for a new package starts with; nothing is stored until it is saved.
 */
const NEW: PackageFields = { ar: '', en: '', docs: 200, services: ['entry', 'bank', 'vat', 'reports'], tag: '' };

function planForm(plan?: Readonly<BookkeepingPackage>): void {
  const { ar, en, docs, tag } = plan ?? NEW;
  // Only keys that `SVC` knows have a checkbox. Any other key in a stored package is not shown,
  // and is gone after the next save.
  const included = svcOf(plan ?? NEW);
  openModal({
    cls: 'mid',
    title: plan ? L('تعديل باقة إمساك الدفاتر', 'Edit bookkeeping plan') : L('باقة إمساك دفاتر جديدة', 'New bookkeeping plan'),
    body: html`
      <div class="fgrid">
        ${fld(L('اسم الباقة', 'Plan name (Arabic)'), inp('bp_ar', ar), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('bp_en', en, { ltr: true }))}
        ${fld(
          L('حتى عدد عمليات شهرياً', 'Up to transactions a month'),
          inp('bp_docs', docs ?? '', { type: 'number', ph: L('بدون حد', 'No limit') }),
        )}
        ${fld(L('شارة', 'Badge'), inp('bp_tag', tag, { ph: L('مثال: الأكثر طلباً', 'e.g. Most popular') }))}
        <div class="sec"><b>${L('الخدمات المشمولة', 'Services included')}</b></div>
        ${Object.entries(SVC).map(([key, service]) =>
          chk(
            `bp_s_${key}`,
            included.includes(key),
            html`<span><b>${nm(service)}</b><br><small>${L(service.arText, service.enText)}</small></span>`,
          ),
        )}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="bpsave" data-id="${plan?.id}">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Must run while the form is open, as it reads the fields from the page. The limit is rounded, and
 * a result of 0 becomes null, which means no limit: 150.6 is stored as 151, 0.4 as null.
 */
const entered = (): PackageFields => ({
  ar: v('bp_ar'),
  en: v('bp_en') || v('bp_ar'),
  docs: Math.round(vn('bp_docs')) || null,
  services: tickedAfter('bp_s_'),
  tag: v('bp_tag'),
});

const newButton = (): Html =>
  html`<button class="btn sm" data-a="bpnew">${ico('plus', 15)}${L('باقة دفاتر', 'Bookkeeping plan')}</button>`;

/**
 * The number of clients is counted from the tenants at each drawing, so there is no counter to
 * maintain when a subscriber changes packages.
 */
export const packagesPanel = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('باقات إمساك الدفاتر', 'Bookkeeping plans')}</h2>
      <span class="sp"></span>
      ${newButton()}
    </header>
    ${tbl(
      [
        {
          h: L('الباقة', 'Plan'),
          f: (plan) => html`<b>${nm(plan)}</b> ${plan.tag && html`<span class="tag gold">${plan.tag}</span>`}`,
        },
        {
          h: L('الخدمات', 'Services'),
          f: (plan) =>
            html`<div class="chips">${svcOf(plan).map((key) => html`<span class="tag">${bkSvcName(key)}</span>`)}</div>`,
        },
        {
          h: L('حتى', 'Up to'),
          f: ({ docs }) => (docs ? html`<span class="num">${docs}</span>\u00a0${L('عملية/شهر', 'tx/mo')}` : '—'),
        },
        {
          h: L('العملاء', 'Clients'),
          n: true,
          f: ({ id }) => html`
            <span class="num">${(PLAT?.tenants ?? []).filter((tenant) => isClient(tenant) && tenant.bkPlan === id).length}</span>
          `,
        },
      ],
      packages(),
      {
        click: 'ppedit',
        emptyT: L('لا توجد باقات دفاتر', 'No bookkeeping plans'),
        empty: L('أضف باقة بالخدمات التي يقدمها فريقك', 'Add a plan with the services your team delivers'),
      },
    )}
  </section>
`;

export function install(): void {
  ACT.add(null, {
    bpnew: () => planForm(),
    ppedit: (row) => planForm(packages().find(({ id }) => id === idOf(row))),
    // `entered` is called inside the callback, so the fields are read at the click and a refusal
    // from `savePackage` is thrown within `finish`.
    bpsave: (button) => finish(() => savePackage(idOf(button), entered()), L('تم حفظ الباقة', 'Plan saved')),
  });
}
