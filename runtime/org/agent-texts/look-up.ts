import { errorText } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';

/** A detail that cannot be read is left out: it must not cost the agent the text around it. */
export function lookUp<T>({ log }: Pick<Services, 'log'>, read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    log.debug('detail left out of a text for an agent', { error: errorText(error) });
    return undefined;
  }
}
