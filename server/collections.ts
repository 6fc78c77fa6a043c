/** What modules say of their lists in company documents, for the server to know them: every such file of rules has its line here. */
import '../src/hr/books.rules.ts';
import '../src/hr/advance-limits.rules.ts';
import '../src/hr/end-of-service-limits.rules.ts';
import '../src/hr/records.rules.ts';
import '../src/industries/club-records.rules.ts';
import '../src/industries/contracts.rules.ts';
import '../src/industries/custody.rules.ts';
import '../src/industries/ind.rules.ts';
import '../src/intake/bank.rules.ts';
import '../src/management/budgets.rules.ts';
import '../src/management/claims.rules.ts';
import '../src/management/production.rules.ts';
import '../src/management/timesheets.rules.ts';
import '../src/output/attachments.rules.ts';
import '../src/tenancy/requests.rules.ts';
import '../src/warehouse/bins.rules.ts';
import '../src/warehouse/tracking.rules.ts';
