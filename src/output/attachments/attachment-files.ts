import { EDITION } from '../../tenancy/edition.ts';
import { drawn, reduced } from '../pictures.ts';

/** The contents of attachments, by the id of their record. */

/** Stores the content, or fails. */
export const attPut = (id: string, file: Blob): Promise<void> => EDITION.files.put(id, file);
/** The content. Fails with the reason when it is missing or can't be read. */
export const attGet = (id: string): Promise<Blob> => EDITION.files.get(id);
/** Removes the content; a failure is ignored. */
export const attDelFile = (id: string): Promise<void> => EDITION.files.remove(id);

/** Removes the contents of deleted attachments once their records are gone for good: the server may refuse to delete these. */
export async function removeContents(files: readonly { id: string }[]): Promise<void> {
  if (await EDITION.storage.stored()) await Promise.all(files.map(({ id }) => attDelFile(id)));
}

const PHOTOS = ['image/jpeg', 'image/png', 'image/webp', 'image/heic', 'image/heif'];

/** A large photo in the size in which it can still be read; every other file as it is. */
export async function attShrink(file: File): Promise<File> {
  if (!PHOTOS.includes(file.type) || file.size < 700 * 1024) return file;
  const quality = 0.85;
  const canvas = await drawn(file, { longest: 2200, quality }).catch(() => null);
  const smaller = canvas && (await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality)));
  return smaller && smaller.size < file.size ? new File([smaller], file.name, { type: smaller.type }) : file;
}

/** The small picture that lists show; empty for what is no picture. */
export const attThumb = async (file: Blob): Promise<string> =>
  file.type.startsWith('image/') ? reduced(file, { longest: 160, quality: 0.7 }).catch(() => '') : '';
