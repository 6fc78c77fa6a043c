/** Letters before a name that stand for a title: engineer, doctor, professor. */
const TITLES = ['م', 'د', 'أ', 'ا'];

/** The name by which an employee is greeted. */
export function firstName(name: string): string {
  const words = name.split(/\s+/).filter(Boolean);
  return words.find((word) => !word.endsWith('.') && !TITLES.includes(word)) ?? name;
}
