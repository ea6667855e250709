import { systemErrorCode } from '../../../common/errors.ts';

/** For a failed connection: the server could not prove that it is the one it was asked for. */
export function isBadCertificate(error: unknown): boolean {
  return /CERT|SELF_SIGNED|VERIFY|ALTNAME/.test(systemErrorCode(error) ?? '');
}
