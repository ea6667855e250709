import { errorText } from '../../common/errors.ts';

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';
export type LogFields = Record<string, unknown>;

/** Messages are short lower-case phrases; what varies goes into the fields. */
export type Log = Record<LogLevel, (message: string, fields?: LogFields) => void>;

/** For a step whose failure must not fail its caller: logs a warning with `error` and gives nothing. */
export function guarded<T>(log: Log | undefined, message: string, step: () => T, fields?: LogFields): T | undefined {
  try {
    return step();
  } catch (error) {
    log?.warn(message, { ...fields, error: errorText(error) });
    return undefined;
  }
}

export async function guardedAsync<T>(
  log: Log,
  message: string,
  step: () => Promise<T> | T,
  fields?: LogFields,
): Promise<T | undefined> {
  try {
    return await step();
  } catch (error) {
    log.warn(message, { ...fields, error: errorText(error) });
    return undefined;
  }
}
