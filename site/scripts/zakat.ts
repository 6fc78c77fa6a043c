/*
 * Reads eight amounts and the kind of year from the form and hands them to `zakat`, at once and
 * after each input or choice.
 */
import { zakat } from '../calculators/zakat.ts';
import { amount, calculator, chosen } from './shared/calculator.ts';

// Any choice other than "h", or none, gives `isHijri` as false.
calculator(() =>
  zakat({
    equity: amount('eq'),
    provisions: amount('pv'),
    loans: amount('lt'),
    profit: amount('np'),
    fixedAssets: amount('fa'),
    investments: amount('iv'),
    losses: amount('ls'),
    share: amount('own'),
    isHijri: chosen('y') === 'h',
  }),
);
