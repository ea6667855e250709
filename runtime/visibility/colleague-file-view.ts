import type { Services } from '../services.ts';
import { colleagueMaySeeFile, fileForColleague } from './colleague-files.ts';

/** Nothing for a file that is missing or hidden from the colleague; `name` is what they know it by. */
export function colleagueFileView(
  { db, files }: Pick<Services, 'db' | 'files'>,
  personId: string,
  sha256: string,
): { name?: string } | undefined {
  const file = colleagueMaySeeFile(db, personId, sha256) ? files.get(sha256) : undefined;
  return file && fileForColleague(db, personId, file);
}
