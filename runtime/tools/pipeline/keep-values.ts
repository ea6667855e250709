import { OstrelError } from '../../../common/errors.ts';
import { type PutBack, putValuesBack } from '../../security/secrets/masking/values-behind.ts';
import type { Services } from '../../services.ts';
import { maskText } from './masking.ts';

/**
 * An agent reads every text masked. What it writes over one goes through here, or the mask would take the place of a
 * value that may be kept nowhere else. Refused where it cannot be told which value a mask stands for.
 */
export function keepValues(
  services: Pick<Services, 'secrets'>,
  before: string,
  written: string,
  place: string,
  options?: { handlesWork: boolean },
): PutBack {
  const kept = putValuesBack(before, written, (text) => maskText(services, text), options);
  if ('text' in kept) return kept;
  throw new OstrelError(
    'conflict',
    `Nothing was written: line ${kept.lineNumber} of my text would put ${kept.mask} in the place of a value in ${place}. That is only how I see a value, which would be lost. A line that I write exactly as I read it keeps its value; to take the value out, I write the text without that line first. In a file, a command can change the rest of the line, if it does not name ${kept.mask}.`,
  );
}
