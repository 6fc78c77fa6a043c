/** Registers all rules of the ledger. */
import './account-rules.ts';
import './asset-rules.ts';
import './cash-rules.ts';
import './entry-rules.ts';
import './hierarchy-rules.ts';
import './offers.ts';
import './period-rules.ts';
import './references.ts';
import './settlement-rules.ts';
import './size-rules.ts';
import './stock-rules.ts';
