import { startPostgres } from './postgres.mjs';

/** The PostgreSQL server of a run of the tests. */
export default async function setup({ provide }) {
  const { urlOf, stop } = await startPostgres();
  provide('postgres', urlOf('postgres'));
  return stop;
}
