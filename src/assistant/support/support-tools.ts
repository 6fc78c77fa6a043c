/*
 * Answers a tool call by name and input with a plain result, on behalf of the signed-in user.
 * Before anything else, run needs an open company and a user other than the platform's; then it
 * seeks the name among the lookups and after that among the changes. The changes are also the
 * tools that need the user's consent, and they bring their own text for the approval card.
 */
import { CURU, S, UI } from '../../kernel/state.ts';
import { errMsg, L, TErr } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { roleOf } from '../../tenancy/rights.ts';
import type { SupportContext } from '../../widget/chat.rules.ts';
import type { SupportTools, ToolResult } from '../../widget/page.ts';
import { CHANGES } from './support-changes.ts';
import { accountInfo, checkAccess, companyStatus, documentInfo, type Input, openScreen, partyInfo } from './support-lookups.ts';

/**
 * What the assistant can look up and change in the open company. The model only names a tool and its input; the tool
 * runs here, with the rights of the user.
 */

/** The operator's own books are posted under this user. */
const PLATFORM = 'platform';

/**
 * A Map holds just the names put into it, so a name such as 'constructor' finds no tool.
 */
const LOOKUPS: ReadonlyMap<string, (input: Input) => ToolResult> = new Map([
  ['check_access', checkAccess],
  ['find_document', documentInfo],
  ['account_info', accountInfo],
  ['contact_info', partyInfo],
  ['company_status', companyStatus],
  ['open_screen', openScreen],
]);

const live = (): boolean => !!S && !!CURU && CURU.id !== PLATFORM;

function ctx(): SupportContext | undefined {
  if (!live()) return undefined;
  const role = roleOf();
  const admin = role?.id === 'admin';
  return {
    user: CURU?.username ?? '',
    role: role?.ar || role?.en || role?.id || '',
    admin,
    permissions: admin ? 'all' : (role?.perms.join(',') ?? ''),
    country: CC(),
    currency: S.settings.currency,
    lock_date: S.settings.lockDate || null,
    screen: UI.route,
  };
}

function run(name: string, input: Input): ToolResult {
  if (!live()) return { ok: false, reason: L('سجّل الدخول وافتح الشركة أولاً', 'Sign in and open the company first') };
  const tool = LOOKUPS.get(name) ?? CHANGES.get(name)?.run;
  if (!tool) return { ok: false, reason: L('أداة غير معروفة', 'Unknown tool') };
  try {
    return tool(input ?? {});
  } catch (error) {
    // A TErr is a refusal meant for the user; anything else is unexpected and also goes to the
    // console. Either way the caller gets a result and not an exception.
    if (!(error instanceof TErr)) console.error(error);
    return { ok: false, reason: errMsg(error) };
  }
}

export const SUPPORT_TOOLS: SupportTools = {
  live,
  ctx,
  needsOK: (name) => CHANGES.has(name),
  describe: (name, input) => CHANGES.get(name)?.describe(input ?? {}) ?? name,
  run,
};
