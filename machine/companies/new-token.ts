import { randomBytes } from 'node:crypto';
import { type AppToken, type TokenKind, tokenStarts } from '../../common/app-token.ts';
import { toBase64Url } from '../encodings.ts';

/** Of the kind "runtime" is whatever opens a running company on its own PC. */
export function newToken(kind: TokenKind): AppToken {
  return `${tokenStarts[kind]}${toBase64Url(randomBytes(32))}`;
}
