import { shellAddress } from './desktop/shell-addresses.ts';
import { publicDocumentStore } from './feedback/receiver.ts';

function pagePolicy({ media = 'blob:', files = '', frames = '' } = {}): string {
  return [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: ${media}`,
    `media-src 'self' ${media}`,
    // The pages put their sealed reports into the maker's mailbox by themselves.
    `connect-src 'self' ws: wss: blob: ${publicDocumentStore} ${files}`.trim(),
    `frame-src 'self' blob: ${frames}`.trim(),
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}

/** Another site, or another port of this PC, that framed the signed-in app unseen could guide a press on "Allow". */
export const appPageHeaders = { 'Content-Security-Policy': pagePolicy(), 'X-Frame-Options': 'DENY' };

/** Where a phone joins: it looks whether the PC can also be reached by its name. */
export const pairPageHeaders = {
  ...appPageHeaders,
  'Content-Security-Policy': pagePolicy({ files: 'http:' }),
};

const storedFiles = shellAddress('ot-file', '*', '');

/** In the desktop app's window the person may also load a picture that stands elsewhere. */
export const windowPageHeaders = {
  ...appPageHeaders,
  'Content-Security-Policy': pagePolicy({
    media: 'blob: https: http:',
    files: storedFiles,
    frames: `${shellAddress('ot-sandbox', '*', '')} ${storedFiles}`,
  }),
};

/** For mini-apps that agents write: they run, in an origin of their own, and reach nothing. */
export const sandboxPolicy = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'media-src blob: data:',
  'font-src data:',
  "connect-src 'none'",
  "frame-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
  'sandbox allow-scripts allow-forms',
].join('; ');

/**
 * A content policy leaves open WebRTC, the look-up of names, and the connections that a browser opens ahead of a
 * link or a navigation, even one that it then refuses. The list shuts these where the browser knows it.
 */
export const sandboxHeaders = {
  'Content-Security-Policy': sandboxPolicy,
  'Connection-Allowlist': '(response-origin)',
  'X-DNS-Prefetch-Control': 'off',
};
