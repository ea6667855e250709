import type { Services } from '../services.ts';
import { fileForPerson, personMaySeeFile } from './person-files.ts';

/** Nothing for a file that is missing or hidden from the colleague; `name` is what they know it by. */
export function personFileView(
  { db, files }: Services,
  personId: string,
  sha256: string,
): { name?: string } | undefined {
  const file = personMaySeeFile(db, personId, sha256) ? files.get(sha256) : undefined;
  return file && fileForPerson(db, personId, file);
}
