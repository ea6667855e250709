import { OstrelError } from '../../../common/errors.ts';

export function unknownPeerMethod(method: string): OstrelError {
  return new OstrelError('not_found', `Unknown peer method ${method}.`, { details: { peerMethod: method } });
}

/** The other device runs an older version, which has no such method. */
export function isUnknownPeerMethod(error: unknown): boolean {
  if (!(error instanceof OstrelError) || error.code !== 'not_found') return false;
  // Versions before 0.3.62 say it in words alone.
  return error.details?.peerMethod !== undefined || error.message.startsWith('Unknown peer method');
}
