import type { Log, LogFields, LogLevel } from '../../machine/log/log.ts';

export interface MemoryLog extends Log {
  entries: { level: LogLevel; message: string; fields?: LogFields }[];
  /** The messages of warnings and errors: what a healthy run leaves empty. */
  problems(): string[];
}

export function memoryLog(): MemoryLog {
  const entries: MemoryLog['entries'] = [];
  const at = (level: LogLevel) => (message: string, fields?: LogFields) =>
    void entries.push({ level, message, fields });
  return {
    entries,
    debug: at('debug'),
    info: at('info'),
    warn: at('warn'),
    error: at('error'),
    problems: () => entries.filter(({ level }) => level === 'warn' || level === 'error').map(({ message }) => message),
  };
}
