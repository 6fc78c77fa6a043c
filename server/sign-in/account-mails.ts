import { isAllowed, mayMail } from '../base/limits.ts';
import type { Server } from '../endpoint.ts';
import { Refusal, tooMany } from '../refusals.ts';
import type { Account } from './accounts.ts';
import { endCodes, issueCode, issueToken } from './tokens.ts';

/** Mails about how somebody signs in, each in both languages. */

type Mailer = Pick<Server, 'db' | 'mail' | 'url'>;

/** Mails the owner of an account. Don't await it: the time of the answer must not reveal whether there is one. */
async function mailOwner(
  { db, mail }: Mailer,
  what: 'reset link' | 'warning' | 'address notice',
  { email }: Pick<Account, 'email'>,
  subject: string,
  text: () => string | Promise<string>,
): Promise<void> {
  try {
    if (await mayMail(db, what, email)) await mail(email, subject, await text());
  } catch (error) {
    console.error('Mail to an owner', error);
  }
}

/** The address of the page to which the link in the mail leads, without the token. */
export const sendReset = (server: Mailer, account: Account, page: string): Promise<void> =>
  mailOwner(server, 'reset link', account, 'ترقل: تعيين كلمة المرور · Tarqel: set a new password', async () => {
    const link = `${server.url}${page}${await issueToken(server.db, 'reset', account.id)}`;
    return (
      `لتعيين كلمة مرور جديدة للحساب ${account.username}، افتح هذا الرابط خلال 30 دقيقة:\n${link}\nإذا لم تطلب ذلك فتجاهل هذه الرسالة.\n\n` +
      `To set a new password for the account ${account.username}, open this link within 30 minutes:\n${link}\nIf you did not ask for it, ignore this message.\n`
    );
  });

/** Tells the owner that somebody has the password, but not the codes. */
export const warnOfGuesses = (server: Mailer, account: Account, tries: number): Promise<void> =>
  mailOwner(
    server,
    'warning',
    account,
    'ترقل: رموز خاطئة عند الدخول إلى حسابك · Tarqel: wrong codes at a sign-in to your account',
    () =>
      `أدخل أحدهم كلمة مرور الحساب ${account.username} ثم ${tries} رموز خاطئة. إن لم تكن أنت، فغيّر كلمة المرور الآن:\n${server.url}\n\n` +
      `Somebody entered the password of the account ${account.username} and then ${tries} wrong codes. If it was not you, change the password now:\n${server.url}\n`,
  );

/** Tells the former address of an account that another one has taken its place. */
export const tellFormerAddress = (server: Mailer, former: Pick<Account, 'username' | 'email'>): Promise<void> =>
  mailOwner(
    server,
    'address notice',
    former,
    'ترقل: تغيّر البريد الإلكتروني لحسابك · Tarqel: the email of your account was changed',
    () =>
      `لم يعد هذا البريد مرتبطاً بالحساب ${former.username}. إن لم تطلب ذلك، فادخل باسم المستخدم وغيّر كلمة المرور الآن، أو تواصل مع مدير النظام في شركتك:\n${server.url}\n\n` +
      `This address no longer belongs to the account ${former.username}. If you did not ask for that, sign in with the username and change the password now, or contact your company's administrator:\n${server.url}\n`,
  );

/** Mails a code to an address, which shows that it belongs to the user. */
export async function mailCode({ db, mail }: Mailer, { id, username }: Account, email: string): Promise<void> {
  if (!(await isAllowed(db, 'codes of an account', id))) throw tooMany();
  // One of the earlier codes still counts.
  if (!(await mayMail(db, 'address code', email))) return;
  const code = await issueCode(db, id, email);
  try {
    await mail(
      email,
      `ترقل: الرمز ${code} · Tarqel: code ${code}`,
      `الرمز ${code} يؤكد أن هذا البريد لصاحب الحساب ${username}. صالح لمدة ساعة. إذا لم تطلبه فتجاهل هذه الرسالة.\n\n` +
        `The code ${code} confirms that this address belongs to the user of the account ${username}. It is valid for an hour. If you did not ask for it, ignore this message.\n`,
    );
  } catch (error) {
    console.error('Mail with a code', error);
    await endCodes(db, id);
    throw new Refusal(
      503,
      `تعذر إرسال الرمز إلى ${email}. تحقق من العنوان أو حاول لاحقاً`,
      `The code could not be sent to ${email}. Check the address or try again later`,
    );
  }
}
