import { OstrelError } from '../../../common/errors.ts';

export function rejectSetting(path: string, expected: string): never {
  throw new OstrelError('bad_request', `Invalid setting ${path}: expected ${expected}.`, { details: { path } });
}
