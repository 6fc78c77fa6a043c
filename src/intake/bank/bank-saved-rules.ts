import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankLine, BankRule, BankSuggestion } from './bank.rules.ts';

/** Saves a routing for all lines like this one. A rule with the same keyword and direction is replaced. */
export function saveRule({ amt }: Readonly<BankLine>, typed: string, routing: BankSuggestion): void {
  const { kind = '', acc = '' } = routing;
  // A transfer goes to its account, also one that somebody has paid for card sales.
  const ct = (kind !== 'transfer' && routing.ct) || '';
  const kw = typed.trim();
  const text = bNorm(kw);
  if (text.length < 3) fail('الكلمة المفتاحية 3 أحرف على الأقل', 'The keyword needs at least 3 characters');

  const dir = amt > 0 ? 'in' : 'out';
  const fields = { kw, dir, kind, ct, acc, at: nowISO(), by: CURU?.username ?? '' } as const;
  const same = S.bankRules.find((rule) => rule.dir === dir && bNorm(rule.kw) === text);
  if (same) Object.assign(keep(same), fields);
  else keep(S.bankRules).push({ id: `BR${uid()}`, ...fields } satisfies BankRule);
  audit('create', 'bank rule', kw);
}

/** How many posted lines have followed each rule. Counting on the rules would make colleagues who use the same one conflict. */
export function usesOfRules(): ReadonlyMap<string, number> {
  const uses = new Map<string, number>();
  for (const { status, sug } of S.bankLines)
    if (status === 'done' && sug?.rule) uses.set(sug.rule, (uses.get(sug.rule) ?? 0) + 1);
  return uses;
}

export function deleteRule(id: string): void {
  const rules = S.bankRules;
  const at = rules.findIndex((rule) => rule.id === id);
  if (at >= 0) keep(rules).splice(at, 1);
}
