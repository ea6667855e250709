import { release } from 'node:os';
import { recentWarnings } from '../../machine/log/recent-warnings.ts';
import type { Services } from '../services.ts';

/** For the maker, when the person has them added. Without the warnings' fields, which may name people and files. */
export function technicalDetails({ settings }: Pick<Services, 'settings'>): string | undefined {
  if (!settings.get().feedback.includeDiagnostics) return undefined;
  const system = `${process.platform} ${process.arch} (${release()}), Node.js ${process.version}`;
  const warnings = recentWarnings
    .list()
    .map(({ at, level, message }) => `${new Date(at).toISOString()} ${level} ${message}`);
  return [system, ...warnings].join('\n');
}
