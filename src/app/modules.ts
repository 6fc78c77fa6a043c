import { install as dispatch } from '../shell/dispatch.ts';
import { install as navigation } from '../shell/navigation.ts';

/**
 * The order of all modules, the only place that decides it: a module further down wraps what those
 * above it define. A new screen is one file with an `install` function and one line here.
 */
export const MODULES: readonly (() => void)[] = [dispatch, navigation];

export function installAll(): void {
  for (const install of MODULES) install();
}
