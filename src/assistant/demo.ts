/*
 * Wraps buildDemo so that it installs the demo company and returns S.
 */
import { S, setS } from '../kernel/state.ts';
import { buildDemo } from '../shell/backup.ts';
import { demoCompany } from './demo-company.rules.ts';

export function install(): void {
  buildDemo.wrap('demo', () => () => {
    setS(demoCompany());
    return S;
  });
}
