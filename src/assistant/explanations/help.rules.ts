/*
 * Holds the bilingual help texts as plain data, one entry per route, with nothing computed from
 * the books. Each entry is put together by a small helper from a title, a summary and any number
 * of steps, and is stored under its route. The help panel turns the finished record into a map
 * when it loads, looks up the current route there and spreads each text pair into L. The pairs
 * therefore have to keep Arabic first and English second throughout. There is no state to reset
 * and no order of calls to respect beyond building the record at load time.
 */
import type { HelpRoute } from './help-routes.rules.ts';

/** What the help says about each screen. Buttons are named in quotation marks, as they are labelled. */

type Text = readonly [ar: string, en: string];

/**
 * The shape that helpDialog takes apart: the title goes beside the help icon in the dialog
 * heading, the summary into a muted paragraph, and the steps into an ordered list. All three
 * fields are required, because the dialog spreads and maps them without checking for undefined.
 * The map in help-panel.ts holds the same objects as HELP, not copies, and title and summary are
 * not declared readonly, so an assignment to either would compile and would show in every later
 * opening of that help. Treat an entry as fixed once it is built.
 */
export interface HelpEntry {
  /**
   * Spread into L as two arguments, so the position in the pair decides the language: for the dash
   * route the call becomes L('لوحة المعلومات', 'Dashboard'). Both halves are plain strings, so the
   * compiler accepts a pair with its languages swapped, and the mistake only shows on screen. A
   * pair with one half left out is rejected, because the tuple has exactly two places.
   */
  title: Text;
  /** One sentence: what the screen is for. */
  summary: Text;
  /**
   * Shown in array order as the items of an ordered list, so the browser supplies the numbers and
   * the texts carry none. Moving a step renumbers the others by itself, but several steps lean on
   * the one before: under grn, the step that begins with "Otherwise" only makes sense after the
   * step about a bill that is already entered. Check such openings when you insert, move or remove
   * a step. The type also allows an empty array, which would give a dialog with a title, a summary
   * and an empty list.
   */
  steps: readonly Text[];
}

/**
 * Everything after the second argument is collected into steps, so an entry needs no brackets
 * around its list. The call for dn passes four pairs: the first becomes the title, the second the
 * summary, and the remaining two give steps a length of 2. Since every argument has the same type,
 * position alone tells them apart. If the summary is forgotten, the first step silently takes its
 * place and the list is one shorter, with no compile error. A call with only a title does fail to
 * compile, and one with just title and summary yields an empty steps array.
 */
const entry = (title: Text, summary: Text, ...steps: readonly Text[]): HelpEntry => ({ title, summary, steps });

/**
 * The Record type ties this object to HelpRoute: a route without an entry, or a key that is no
 * such route, fails the type check. Keys are compared with UI.route as exact strings, which is why
 * asset-cats keeps its hyphen and needs quotes; the order of the keys has no effect. The quoted
 * button labels are not checked against the screens, so renaming a button means editing both
 * languages here. Some rules are told in several entries and must stay in agreement: stock moving
 * with receipts and deliveries in sales, bills, grn and dn, and approval by somebody else in
 * sales, journal and payroll.
 */
export const HELP: Readonly<Record<HelpRoute, HelpEntry>> = {
  dash: entry(
    ['لوحة المعلومات', 'Dashboard'],
    [
      'أرقام شركتك من القيود المرحّلة: الربح والسيولة والذمم في مكان واحد.',
      'Your company in figures, taken from posted entries: profit, cash and what is owed.',
    ],
    [
      'اختر الفترة أعلى الشاشة: الشهر أو الربع أو السنة أو فترة مخصصة.',
      'Choose the period at the top: the month, quarter or year, or dates of your own.',
    ],
    [
      'اضغط أي رقم لفتح التقرير الذي جاء منه، أو «لماذا؟» لمعرفة ما الذي غيّره.',
      'Click a figure to open the report behind it, or "Why?" to see what changed it.',
    ],
    [
      'راجع «تنبيهات تحتاج متابعة»: كل تنبيه يفتح الشاشة التي تعالجه منها.',
      'Go through "Needs attention": each alert opens the screen where you deal with it.',
    ],
  ),
  sales: entry(
    ['فواتير المبيعات', 'Sales invoices'],
    [
      'فواتير ضريبية لعملائك، تُرقّم تلقائياً ويُطبع عليها رمز QR.',
      'Tax invoices for your customers, numbered automatically and printed with a QR code.',
    ],
    [
      'اضغط «فاتورة جديدة» واختر العميل وأدخل البنود، ثم «حفظ وإصدار الفاتورة»: يُرحّل القيد تلقائياً.',
      'Press "New invoice", choose the customer and enter the lines, then "Save & issue": the entry is posted for you.',
    ],
    [
      'الفاتورة لا تُخرج البضاعة من المخزون. إذا سلّمتها فاختر سندها في «من سند تسليم» أو اربطها به في الفاتورة بعد إصدارها، وإلا فاضغط «تسليم البضاعة» في الفاتورة عند خروجها: عندها تدخل تكلفتها في الربح.',
      'An invoice takes no goods out of stock. If they are delivered, choose the note under "From delivery note" or link it on the issued invoice; otherwise press "Deliver goods" there when they leave: only then is their cost in the profit.',
    ],
    [
      'الفاتورة الصادرة لا تُعدّل. لتصحيحها افتحها واضغط «إشعار دائن». يصدر الإشعار بعد أن يعتمده شخص آخر، ما لم تغيّر شركتك قواعد الاعتماد.',
      'An issued invoice cannot be edited. To correct it, open it and press "Credit note". Somebody else approves the note first, unless your company has changed its approval rules.',
    ],
    [
      'من الفاتورة نفسها سجّل الدفع بزر «تسجيل تحصيل»، واحفظ نسختها بزر «PDF» لإرسالها إلى العميل.',
      'On the invoice itself, press "Record payment" when the customer pays, and "PDF" for a copy to send.',
    ],
  ),
  quotes: entry(
    ['عروض الأسعار', 'Quotations'],
    [
      'عروض لعملائك بمدة صلاحية وشروط، تتحول إلى أمر بيع أو فاتورة دون إعادة إدخال.',
      'Offers with a validity date and terms, which become an order or an invoice without retyping.',
    ],
    [
      'اضغط «عرض سعر جديد» وأدخل البنود وتاريخ الصلاحية والشروط.',
      'Press "Quotation" and enter the lines, the date until which it is valid, and the terms.',
    ],
    [
      'أرسل العرض، ثم اضغط «تعليم كمُرسل»، وبعد رد العميل «قبول العميل» أو «رفض».',
      'Send it and press "Mark as sent"; once the customer answers, press "Customer accepted" or "Rejected".',
    ],
    [
      'حوّل العرض المقبول بزر «تحويل إلى فاتورة» أو «تحويل إلى أمر بيع».',
      'Turn an accepted quotation into the next document with "Convert to invoice" or "Convert to sales order".',
    ],
  ),
  porders: entry(
    ['أوامر الشراء', 'Purchase orders'],
    [
      'ما طلبته من الموردين، من الأمر إلى استلام البضاعة ثم فاتورة المورد دون إعادة إدخال.',
      'What you have ordered from suppliers: order, goods receipt and supplier bill without retyping.',
    ],
    [
      'اضغط «أمر شراء جديد» واختر المورد وأدخل الأصناف والأسعار المتفق عليها.',
      'Press "Purchase order", choose the supplier and enter the items at the agreed prices.',
    ],
    [
      'عند وصول البضاعة افتح الأمر واضغط «استلام البضاعة»: يزيد المخزون بالكميات المستلمة.',
      'When the goods arrive, open the order and press "Receive goods": stock goes up by what you received.',
    ],
    [
      'عند وصول الفاتورة اضغط «تسجيل فاتورة المورد»: تُنقل البنود من الأمر.',
      'When the invoice arrives, press "Record supplier bill": the lines come from the order.',
    ],
  ),
  pos: entry(
    ['نقاط البيع', 'Point of sale'],
    [
      'بيع سريع للعملاء النقديين: فاتورة ضريبية مبسطة وقيد وخصم من المخزون في خطوة واحدة.',
      'Quick sales over the counter: invoice, payment and stock in one step.',
    ],
    [
      'امسح الباركود أو اضغط الصنف ليدخل السلة، وعدّل الكمية أو الخصم فيها.',
      'Scan a barcode or press an item to put it into the cart, where you change quantity and discount.',
    ],
    [
      'اختر «نقداً» أو «بطاقة» أو «مختلط»، وأدخل المبلغ المستلم ليظهر الباقي، ثم اضغط «إتمام البيع».',
      'Choose "Cash", "Card" or "Split", enter the cash received to see the change, then press "Complete sale".',
    ],
    [
      'لإرجاع بضاعة افتح فاتورتها في فواتير المبيعات. يلغي سند قبضها من له هذه الصلاحية، ثم يصدر إشعاراً دائناً.',
      'To take goods back, open their invoice under Sales invoices. Somebody who may cancel its receipt does so, then issues a credit note.',
    ],
    [
      'في نهاية اليوم افتح «تقرير اليوم» وطابق النقد في الدرج مع إجمالي المبيعات النقدية.',
      'At the end of the day, open "Day report" and compare the cash in the drawer with the cash sales.',
    ],
  ),
  bills: entry(
    ['فواتير الموردين', 'Supplier bills'],
    [
      'ما تشتريه من الموردين: مصروفات وأصناف وأصول ثابتة، مع ضريبة المدخلات.',
      'What you buy from suppliers: expenses, goods and fixed assets, with their input VAT.',
    ],
    [
      'اضغط «فاتورة جديدة» وأدخل رقم فاتورة المورد كما هو عليها، فيُكتشف التكرار، ثم «حفظ واعتماد».',
      'Press "New bill" and enter the supplier\'s own invoice number, which reveals duplicates, then "Save & approve".',
    ],
    [
      'البضاعة تدخل المخزون بسند استلام وليس بالفاتورة. إذا وصلت فحمّل سندها في «من سند استلام»، وإلا فسجّل الفاتورة على حساب المخزون واضغط فيها «استلام البضاعة» عند وصولها.',
      'Goods come into stock with a goods receipt, not with the bill. If they are here, load the receipt under "From goods receipt"; otherwise enter the bill on the inventory account and press "Receive goods" on it when they arrive.',
    ],
    [
      'للأصل الثابت علّم السطر «أصل ثابت» واختر فئته: يُسجّل الأصل ويبدأ إهلاكه تلقائياً. وإن كنت تسدده على أقساط فاضغط «تغيير الاستحقاق» بعد كل قسط.',
      'For a fixed asset, mark the line "Fixed asset" and choose its category: the asset is registered and depreciated. If you pay it in instalments, press "Change due date" after each one.',
    ],
    [
      'ما رجع من البضاعة إلى المورد أخرجه في «تسويات الجرد» بكمية سالبة، ثم أدخل إشعاره الدائن بقيد يومية: حساب الموردين مدين باسم المورد، والحساب المقابل في التسوية وضريبة المدخلات دائنان. ولا تضع في القيد حساب المخزون، وإلا خرجت البضاعة مرتين. وإن لم ترجع بضاعة فضع حساب الفاتورة مكان حساب التسوية.',
      'Take goods that went back to the supplier out under "Stock adjustments", with a negative quantity. Then enter its credit note as a journal entry: debit accounts payable with the supplier, credit the adjustment\'s offset account and VAT input. Don\'t use the inventory account there, or the goods go twice. If no goods went back, credit the account of the bill instead.',
    ],
    [
      'لتوفير الإدخال ارفع الفاتورة في «قارئ المستندات الذكي»: يقرأ بياناتها وتراجعها أنت قبل الحفظ.',
      'To save typing, upload the invoice to the "Smart document reader": it reads the details and you check them.',
    ],
  ),
  grn: entry(
    ['استلام بضاعة', 'Goods receipts'],
    [
      'ما يدخل المخزون من الموردين، قبل فاتورتهم أو بعدها.',
      'What comes into stock from suppliers, before their bill or after it.',
    ],
    [
      'أدخل المورد والأصناف والكميات التي وصلت وتكلفتها قبل الضريبة، ثم اضغط «ترحيل».',
      'Enter the supplier, the items and quantities that arrived and their cost before VAT, then press "Post".',
    ],
    [
      'إذا سُجلت الفاتورة من قبل فاخترها في «من فاتورة مورد» واضغط «تحميل»: يتبعها السند ولا ينتظر فاتورة ثانية.',
      'If the bill is already entered, choose it under "From bill" and press "Load": the receipt belongs to it and waits for no second one.',
    ],
    [
      'وإلا فافتح السند عند وصول الفاتورة واضغط «إنشاء فاتورة المورد».',
      'Otherwise open the receipt when the bill arrives and press "Create supplier bill".',
    ],
  ),
  dn: entry(
    ['تسليم بضاعة', 'Deliveries'],
    [
      'ما يخرج من المخزون إلى العملاء. معه تدخل تكلفة البضاعة في الربح.',
      'What leaves the stock for customers. With it, the cost of the goods reaches the profit.',
    ],
    [
      'إذا صدرت الفاتورة من قبل فاضغط فيها «تسليم البضاعة»، أو اخترها هنا في «من فاتورة مبيعات».',
      'If the invoice is already issued, press "Deliver goods" on it, or choose it here under "From invoice".',
    ],
    [
      'وإلا فأدخل العميل والأصناف، ثم أنشئ الفاتورة من السند بزر «إصدار فاتورة». ما تنقصه فيها يبقى لفاتورة أخرى.',
      'Otherwise enter the customer and the items, and create the invoice from the note with "Create invoice". What you leave out there stays for another one.',
    ],
  ),
  journal: entry(
    ['القيود اليومية', 'Journal entries'],
    [
      'كل قيود الشركة: ما ترحّله المستندات تلقائياً، وما تدخله أنت يدوياً.',
      "All of the company's entries: those that documents post, and those that you enter yourself.",
    ],
    [
      'اضغط «قيد يومية» وأدخل البيان والسطور. لا يُرحّل القيد إلا إذا تساوى المدين والدائن.',
      'Press "New journal" and enter a description and the lines. An entry can only be posted when debits equal credits.',
    ],
    [
      'القيد اليدوي يعتمده شخص آخر قبل ترحيله، ما لم تغيّر شركتك قواعد الاعتماد.',
      'Somebody else approves a manual entry before it is posted, unless your company has changed its approval rules.',
    ],
    [
      'القيد المرحّل لا يُعدّل. لتصحيحه افتحه واضغط «عكس القيد» ثم أدخل القيد الصحيح.',
      'A posted entry cannot be edited. To correct it, open it, press "Reverse entry" and enter the right one.',
    ],
    [
      'لا يُرحّل شيء في فترة مقفلة. تاريخ الإقفال في الإعدادات تحت «السنة المالية والإقفال».',
      'Nothing can be posted into a locked period. The lock date is in Settings, under "Fiscal year & locking".',
    ],
    [
      'القيد الذي ينقل نتائج السنة إلى حقوق الملكية يُقفلها. أجب بـ«نعم» عن السؤال أسفل سطوره، فتبقى أرباح السنة في التقارير كما كانت.',
      'An entry that moves the results of a year to equity closes it. Answer "Yes" to the question below its lines, and reports show the profit of the year as before.',
    ],
  ),
  'asset-cats': entry(
    ['فئات الأصول', 'Asset categories'],
    [
      'كل فئة تحدد حسابات أصولها وعمرها الإنتاجي، فيُرحّل الشراء والإهلاك إليها تلقائياً.',
      'A category sets the accounts and the useful life of its assets, so that purchases and depreciation post themselves.',
    ],
    ['اضغط «فئة جديدة» وأدخل اسمها وعمرها الإنتاجي.', 'Press "New category" and enter its name and useful life.'],
    [
      'اترك الحسابات الثلاثة فارغة لتُفتح تلقائياً باسم الفئة: الأصل ومجمع الإهلاك ومصروف الإهلاك.',
      'Leave the three accounts empty and they are opened for you: asset, accumulated depreciation, depreciation expense.',
    ],
    [
      'فعّل «حساب فرعي لكل أصل» إذا أردت أن ترى كل أصل وحده في دليل الحسابات.',
      'Choose one sub-account per asset when you want to see each asset by itself in the chart of accounts.',
    ],
  ),
  leases: entry(
    ['عقود الإيجار', 'Leases'],
    [
      'ما تستأجره شركتك من مكاتب ومعدات وسيارات: أصل حق الاستخدام والتزام الإيجار وجدولهما.',
      'Offices, equipment and cars that your company rents: the right-of-use asset, the liability and their schedule.',
    ],
    [
      'اضغط «عقد إيجار جديد» وأدخل المدة والدفعات ومعدل الفائدة: يُحسب الجدول كاملاً.',
      'Press "New lease" and enter the term, the payments and the interest rate: the schedule is worked out.',
    ],
    [
      'راجع الجدول في بطاقة العقد، ثم اضغط «تفعيل وترحيل قيد البداية».',
      'Check the schedule on the lease card, then press "Activate and post the commencement entry".',
    ],
    [
      'في نهاية كل شهر اضغط «ترحيل الأشهر المستحقة» لقيود الفائدة والإهلاك والدفعات.',
      'At the end of each month, press "Post months due" for interest, depreciation and payments.',
    ],
  ),
  budget: entry(
    ['الموازنة التقديرية', 'Budgets'],
    [
      'خطة سنوية لكل حساب، تُقارن بالفعلي شهراً بشهر.',
      'A yearly plan for each account, compared with the actual figures month by month.',
    ],
    [
      'افتح «إعداد الموازنة» وأدخل المبالغ الشهرية، أو ابدأ بزر «من فعلي السنة السابقة».',
      'Open "Set the budget" and enter the monthly amounts, or begin with "From last year\'s actuals".',
    ],
    [
      'اضغط «حفظ الموازنة». يمكن لكل مركز تكلفة أن تكون له موازنته.',
      'Press "Save budget". Each cost centre can have a budget of its own.',
    ],
    [
      'تابع «الفعلي مقابل الموازنة»: الانحراف غير المرغوب يظهر بالأحمر.',
      'Follow "Actual vs budget": unfavourable variances are shown in red.',
    ],
  ),
  reports: entry(
    ['التقارير المالية', 'Financial reports'],
    [
      'القوائم المالية والتحليلات، محسوبة من دفاترك لحظة فتحها.',
      'Financial statements and analyses, worked out from your books the moment you open them.',
    ],
    [
      'اختر التقرير ثم حدد الفترة، وقارنها بفترة سابقة إن أردت.',
      'Choose a report, then its period, and compare it with an earlier one if you like.',
    ],
    ['اضغط أي رقم أو حساب لترى الحركات التي يتكون منها.', 'Click an account to see the movements behind its figure.'],
    [
      'اطبع التقرير أو احفظه «PDF» أو «Excel»، واستخرج القوائم كلها معاً بزر «القوائم المالية PDF».',
      'Print the report or save it as "PDF" or "Excel"; "Financial statements PDF" gives all statements in one file.',
    ],
  ),
  vat: entry(
    ['ضريبة القيمة المضافة', 'VAT returns'],
    [
      'إقرار كل فترة محسوباً من فواتيرك، ومرتباً كنموذج الجهة الضريبية.',
      "The return of each period, computed from your invoices and laid out like the tax authority's form.",
    ],
    [
      'افتح الفترة وراجع بنودها، ثم انقل الأرقام إلى بوابة الجهة الضريبية.',
      "Open a period, check its boxes and copy the figures to the authority's portal.",
    ],
    [
      'بعد تقديم الإقرار اضغط «ترحيل التسوية»: يُنقل الصافي إلى حساب الضريبة المستحقة.',
      'Once the return is filed, press "Post settlement": the net amount moves to VAT payable.',
    ],
    [
      'سجّل السداد من الإقرار نفسه، ويبقى المتبقي ظاهراً حتى يُسدد كاملاً.',
      'Record the payment on the return itself; what is still owed stays in view until it is paid.',
    ],
    [
      'ما تسدده بقيد يومية أو سند يُحتسب أيضاً. تجد الغرض من كل منها أسفل الإقرار، وتغيّره هناك عند الحاجة.',
      'Payments by journal entry or voucher count as well. What each is taken for stands below the return; change it there if needed.',
    ],
  ),
  bankrec: entry(
    ['البنك والتسوية', 'Bank & reconciliation'],
    [
      'كشف البنك أمام دفاترك: كل حركة تُطابق مع ما سُجّل أو تُرحّل من هنا.',
      'The bank statement beside your books: each line is matched with what is recorded, or posted from here.',
    ],
    [
      'اختر الحساب البنكي واضغط «استيراد كشف»، وارفع ملف الكشف من بنكك.',
      'Choose the bank account, press "Import statement" and upload the file from your bank.',
    ],
    [
      'راجع المقترحات واعتمدها واحدة واحدة، أو اضغط «اعتماد الواثقة».',
      'Check the suggestions and approve them one by one, or press "Approve confident lines".',
    ],
    [
      'افتح «تقرير التسوية» واختر التاريخ، وتأكد أنه لا يبقى فرق غير مفسر.',
      'Open "Reconciliation", choose the date and make sure that no unexplained difference remains.',
    ],
  ),
  employees: entry(
    ['الموظفون', 'Employees'],
    [
      'ملف كل موظف، ومنه تُحسب رواتبه وإجازاته ونهاية خدمته.',
      'The file of each employee, from which payroll, leave and end of service are worked out.',
    ],
    [
      'اضغط «موظف جديد» وأدخل الهوية وتاريخ المباشرة والراتب والآيبان.',
      'Press "New employee" and enter the ID, hire date, salary and IBAN.',
    ],
    [
      'اضغط الموظف لفتح ملفه: الإجازات والحضور وقسائم الراتب والسلف والوثائق.',
      'Click an employee to open the file: leave, attendance, payslips, advances and documents.',
    ],
    [
      'من الملف نفسه: «تسجيل إجازة» و«خطاب»، و«مخالصة نهائية» عند انتهاء الخدمة.',
      'The file also has "Record leave", "Letter" and, when somebody leaves, "Final settlement".',
    ],
  ),
  payroll: entry(
    ['مسيرات الرواتب', 'Payroll'],
    [
      'مسير شهري واحد لكل الموظفين: الرواتب والإضافات والاستقطاعات والتأمينات، ثم القيد.',
      'One run a month for all employees: salaries, additions, deductions and social insurance, then the entry.',
    ],
    [
      'اختر الشهر واضغط «إعداد المسير»: يُحسب من ملفات الموظفين والحضور والإجازات.',
      'Choose the month and press "Prepare payroll": it is worked out from employee files, attendance and leave.',
    ],
    [
      'راجع السطور وأدخل ما يلزم من استقطاعات، ثم اضغط «اعتماد وترحيل». يُرحّل المسير بعد أن يعتمده شخص آخر، ما لم تغيّر شركتك قواعد الاعتماد.',
      'Check the lines, enter any deductions and press "Approve & post". The run is posted once somebody else has approved it, unless your company has changed its approval rules.',
    ],
    [
      'بعد الترحيل سجّل صرف الرواتب والتأمينات من المسير نفسه.',
      'Once it is posted, record the payment of salaries and social insurance on the run itself.',
    ],
  ),
  comply: entry(
    ['الامتثال والمواعيد الحكومية', 'Compliance & deadlines'],
    [
      'المواعيد النظامية القادمة: الضريبة والتأمينات والرواتب ووثائق الموظفين.',
      'The statutory deadlines ahead: VAT, social insurance, wages and employee documents.',
    ],
    [
      'راجع «المواعيد»: ما سُجّل في النظام يُعلّم منجزاً تلقائياً، وعلّم الباقي بزر «تم».',
      'Go through "Deadlines": what is recorded here is ticked for you; tick the rest with "Done".',
    ],
    [
      'أضف رخصك وتجديداتك بزر «التزام آخر»، مرة واحدة أو متكررة.',
      'Add your licences and renewals with "Other obligation", once or repeating.',
    ],
    [
      'قبل الرفع إلى الجهات الحكومية افتح «فحص بيانات الموظفين» وأكمل الناقص.',
      'Before uploading to government portals, open "Employee data check" and complete what is missing.',
    ],
  ),
  items: entry(
    ['الأصناف', 'Items'],
    [
      'ما تبيعه وتشتريه: أصناف مخزنية وخدمات، بأسعارها وحساباتها.',
      'What you sell and buy: stock items and services, with their prices and accounts.',
    ],
    [
      'اضغط «صنف جديد» وحدد هل هو صنف مخزني أم خدمة، وسعره ونوع ضريبته.',
      'Press "New item" and say whether it is a stock item or a service, its price and its VAT.',
    ],
    [
      'الحسابات تأتي من تصنيف الصنف، فلا تختارها في كل فاتورة.',
      'The accounts come from its category, so you need not choose them on every invoice.',
    ],
    [
      'حدد حد إعادة الطلب لتنبهك لوحة المعلومات قبل النفاد.',
      'Set a reorder level and the dashboard warns you before it runs out.',
    ],
  ),
  setup: entry(
    ['الإعدادات', 'Settings'],
    ['بيانات شركتك وكيف يعمل النظام لها.', 'Your company details, and how the system works for it.'],
    [
      'ابدأ بقسم «بيانات الشركة»: الاسم والرقم الضريبي والسجل التجاري والعنوان تظهر على الفواتير.',
      'Begin with "Company": name, VAT number, commercial registration and address appear on invoices.',
    ],
    [
      'راجع «الضرائب» و«ترقيم المستندات» و«الرواتب والتأمينات» قبل أول مستند.',
      'Check "Taxes", "Document numbering" and "Payroll & social insurance" before your first document.',
    ],
    [
      'اللغة والمظهر في «اللغة والمظهر»، وهما لك وحدك ولا يغيّران شيئاً لزملائك.',
      'Language and theme are under "Language & appearance"; they are yours alone and change nothing for colleagues.',
    ],
  ),
  sorders: entry(
    ['أوامر البيع', 'Sales orders'],
    ['ما أكّده العملاء ولم يُفوتر بعد.', 'What customers have confirmed and you have not invoiced yet.'],
    ['اضغط «أمر بيع جديد»، أو حوّل عرض سعر مقبولاً إلى أمر بيع.', 'Press "Sales order", or convert an accepted quotation.'],
    ['تابع ما ينتظر الفوترة أعلى الشاشة.', 'See at the top what waits to be invoiced.'],
    [
      'عند التنفيذ افتح الأمر واضغط «إصدار الفاتورة»: تُنقل البنود والأسعار.',
      'When you deliver, open the order and press "Create invoice": its lines and prices are taken over.',
    ],
  ),
  wmsdash: entry(
    ['لوحة التخزين للغير', 'Third-party storage overview'],
    [
      'بضاعة عملائك في عهدتك: إشغال المناطق والحركات وما يحتاج متابعة.',
      'Customer goods in your custody: how full each zone is, the movements, and what needs attention.',
    ],
    ['راجع إشغال كل منطقة قبل قبول بضاعة جديدة.', 'Check how full each zone is before you accept more goods.'],
    [
      'سجّل الحركة من هنا مباشرة بزر «إذن استلام» أو «إذن صرف».',
      'Record a movement from here with the buttons for a new receipt or dispatch.',
    ],
    [
      'تابع الدفعات التي تنتهي صلاحيتها خلال 30 يوماً وأبلغ أصحابها.',
      'Watch the lots that expire within 30 days, and tell their owners.',
    ],
  ),
  wmsin: entry(
    ['أذونات استلام بضاعة العملاء', 'Customer goods receipts'],
    [
      'بضاعة يودعها عملاؤك لديك. هي عهدة ولا تدخل مخزون شركتك ولا دفاترها.',
      'Goods that clients leave with you. They are in custody and never part of your own stock or books.',
    ],
    ['اضغط «إذن استلام» واختر العميل والمنطقة.', 'Press "New receipt" and choose the client and the zone.'],
    [
      'أدخل الأصناف والكميات والمنصات، ورقم الدفعة وتاريخ الانتهاء إن لزم.',
      'Enter items, quantities and pallets, and the lot and expiry date where they are required.',
    ],
    [
      'اضغط «حفظ وترحيل» لتدخل البضاعة رصيد العميل، واطبع الإذن ليوقعه السائق.',
      'Press "Save & post" to add the goods to the client\'s stock, and print the receipt for the driver to sign.',
    ],
  ),
  wmsout: entry(
    ['أذونات صرف بضاعة العملاء', 'Customer goods dispatches'],
    ['ما يخرج من بضاعة العملاء المودعة لديك.', 'Client goods that leave your warehouse.'],
    [
      'اضغط «إذن صرف» واختر العميل: تظهر الأصناف التي له رصيد منها.',
      'Press "New dispatch" and choose the client whose goods leave.',
    ],
    [
      'اختر الدفعات والكميات، ولا يُصرف أكثر من الرصيد. المنصات المقترحة هي التي تفرغ بهذا الصرف.',
      'Choose lots and quantities; no more can leave than is there. The pallets proposed are those that become empty.',
    ],
    ['اضغط «حفظ وترحيل» واطبع الإذن ليوقعه المستلم.', 'Press "Save & post" and print the dispatch for the recipient to sign.'],
  ),
  wmsstock: entry(
    ['أرصدة العملاء', 'Client custody stock'],
    ['ما لكل عميل لديك الآن، بالصنف والدفعة والمنطقة.', 'What each client has with you now, by item, lot and zone.'],
    ['اختر العميل أو ابحث بالصنف أو الدفعة.', 'Choose a client, or search for an item or a lot.'],
    ['راجع تواريخ الانتهاء، واصرف الأقرب انتهاءً أولاً.', 'Look at the expiry dates, and dispatch first what expires first.'],
    [
      'صدّر الرصيد بزر «Excel» وأرسله إلى العميل للمطابقة.',
      'Export the balance with "Excel" and send it to the client to compare.',
    ],
  ),
  wmsbill: entry(
    ['فوترة التخزين والمناولة', 'Storage and handling billing'],
    [
      'رسوم الشهر لكل عميل، محسوبة من حركاته المرحّلة وأسعاره.',
      "The month's charges for each client, worked out from posted movements and rates.",
    ],
    [
      'اختر الشهر وراجع أيام التخزين والمناولة لكل عميل.',
      'Choose the month and check the storage days and handling of each client.',
    ],
    [
      'رحّل أذونات الشهر كلها قبل الفوترة، فالمسودات لا تُحسب. وما يُسجل بعدها يدخل في الفاتورة التالية للعميل.',
      "Post all receipts and dispatches of the month first: drafts are not charged. Those entered later go onto the client's next invoice.",
    ],
    [
      'اضغط «إصدار» لعميل واحد أو «إصدار كل الفواتير»: تصدر فاتورة مبيعات بالرسوم.',
      'Press "Issue" for one client or "Issue all invoices": the charges become a sales invoice.',
    ],
  ),
  wmsset: entry(
    ['إعداد مناطق وأصناف وأسعار التخزين', 'Storage zones, items and rates'],
    [
      'ما تحتاجه قبل أول إذن استلام: المناطق وأصناف العملاء والأسعار.',
      'What you need before the first receipt: zones, client items and rates.',
    ],
    [
      'في «مناطق التخزين» أضف كل منطقة بنوعها وسعتها بالمنصات.',
      'Under "Storage zones", add each zone with its type and its capacity in pallets.',
    ],
    [
      'في «أصناف العملاء» أضف أصناف كل عميل بوحدتها وعدد الوحدات في المنصة.',
      'Under "Client items", add what each client stores, with its unit and the units per pallet.',
    ],
    [
      'في «الأسعار» حدد أسعار التخزين والمناولة، وأسعاراً خاصة لمن اتفقت معه عليها.',
      'Under "Rates", set storage and handling rates, and special rates for clients with whom you agreed on them.',
    ],
  ),
};
