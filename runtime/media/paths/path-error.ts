import { basename } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';

export function systemCode(error: unknown): string {
  return asText(asObject(error).code);
}

/** The path, or a folder on its way, does not exist. */
export function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(systemCode(error));
}

export function pathError(error: unknown, verb: 'reading' | 'writing' | 'listing', path: string): OstrelError {
  const name = basename(path) || path;
  const code = systemCode(error);
  if (isMissing(error)) return new OstrelError('not_found', `${name} no longer exists.`);
  if (code === 'EACCES' || code === 'EPERM') {
    return new OstrelError('forbidden', `The system does not allow ${verb} ${name}.`);
  }
  return new OstrelError('unavailable', `Could not finish ${verb} ${name}${code && ` (${code})`}.`);
}
