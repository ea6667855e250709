import { asObject, asText } from '../../common/json.ts';

const causeLevels = 5;

const neverLeft = [
  /\b(?:ENOTFOUND|EAI_AGAIN|EAI_FAIL|EAI_NONAME|ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|ENETDOWN|EADDRNOTAVAIL)\b/,
  /\bconnect ETIMEDOUT\b|\bERR_(?:SOCKET_CONNECTION_TIMEOUT|INVALID_(?:URL|PROTOCOL|ARG_\w+|CHAR|HTTP_TOKEN))\b/,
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
