/** Coordinates in links to online maps. */

const NUMBER = String.raw`(-?\d+\.\d+)`;

/** The forms in which a link or a text gives a position; the first that is found counts. */
const FORMS = [
  // The map's view point: /@24.7136,46.6753,15z
  new RegExp(`@${NUMBER},${NUMBER}`),
  new RegExp(String.raw`[?&](?:q|query|ll|destination)=${NUMBER},\s*${NUMBER}`),
  // The place marker: !3d24.7136!4d46.6753
  new RegExp(`!3d${NUMBER}!4d${NUMBER}`),
  new RegExp(String.raw`^\s*${NUMBER}\s*,\s*${NUMBER}\s*$`),
];

export function coordinatesIn(text: string): { lat: number; lng: number } | undefined {
  const plain = text.replace(/%2C/gi, ',');
  for (const form of FORMS) {
    const [found, lat, lng] = form.exec(plain) ?? [];
    if (found) return { lat: Number(lat), lng: Number(lng) };
  }
  return undefined;
}
