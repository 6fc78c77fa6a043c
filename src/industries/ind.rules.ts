/** Activities and add-ons under one name, for other folders: `IND.has(S, 'club')`. */
export * from './activities.rules.ts';
export * from './add-ons.rules.ts';
export { ACTS } from './catalogue.rules.ts';
export { TEMPS } from './storage/storage.rules.ts';
