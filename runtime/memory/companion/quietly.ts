import { errorText } from '../../../common/errors.ts';
import type { Log, LogFields } from '../../../machine/log/log.ts';

/** For the companion's own steps: it never fails its caller, and its failures are worth no more than a debug line. */
export function quietly<T>(log: Log, message: string, step: () => T, fields?: LogFields): T | undefined {
  try {
    return step();
  } catch (error) {
    return logQuietly(log, message, fields)(error);
  }
}

/** The same for a promise's `catch`. */
export function logQuietly(log: Log, message: string, fields?: LogFields): (error: unknown) => undefined {
  return (error) => void log.debug(message, { ...fields, error: errorText(error) });
}
