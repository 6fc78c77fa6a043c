/** All rules of the ledger. Whoever judges books imports this file, and the rules of later modules beside it. */
import './asset-rules.ts';
import './entry-rules.ts';
import './period-rules.ts';
import './references.ts';
import './settlement-rules.ts';
import './stock-rules.ts';
