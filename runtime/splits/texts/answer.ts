import { asText } from '../../../common/json.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Services } from '../../services.ts';

/** A run's closing words; else, of a part, its last note to its origin. */
export function partAnswer({ runs }: Pick<Services, 'runs'>, { id }: Run): string | undefined {
  const notes = runs.items(id).filter(({ kind }) => kind === 'note');
  const answer =
    notes.findLast(({ data }) => data.answer === true) ?? notes.findLast(({ name }) => name === 'To my origin');
  return asText(answer?.data.text).trim() || undefined;
}
