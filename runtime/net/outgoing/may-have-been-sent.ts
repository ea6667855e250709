import { asObject, asText } from '../../../common/json.ts';

const causeLevels = 5;

/** The codes of a connection that never came about. */
export const neverConnected = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EAI_FAIL',
  'EAI_NONAME',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENETDOWN',
  'EHOSTDOWN',
  'EADDRNOTAVAIL',
  'ERR_INVALID_URL',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'CERT_HAS_EXPIRED',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
];
const neverLeft = [
  new RegExp(`\\b(?:${neverConnected.join('|')})\\b`),
  /\bconnect ETIMEDOUT\b|\bERR_(?:SOCKET_CONNECTION_TIMEOUT|INVALID_(?:PROTOCOL|ARG_\w+|CHAR|HTTP_TOKEN))\b/,
  /\b(?:ERR_TLS_|ERR_SSL_|CERT_|UNABLE_TO_)\w+|SELF_SIGNED_CERT|\bEPROTO\b|before secure TLS connection/,
  /Failed to parse URL|Invalid URL|unexpected redirect|is an invalid header (?:name|value)/,
];

/** False only where the failure shows that no connection was made. */
export function mayHaveBeenSent(error: unknown): boolean {
  for (let level = 0, at = asObject(error); level < causeLevels; level++, at = asObject(at.cause)) {
    const words = `${asText(at.code)} ${asText(at.message)}`;
    if (neverLeft.some((pattern) => pattern.test(words))) return false;
  }
  return true;
}
