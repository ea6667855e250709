import type { Stats } from 'node:fs';
import type { OutgoingHttpHeaders } from 'node:http';
import { appPageHeaders, sandboxHeaders } from '../../../../common/content-policy.ts';
import { staticContentType } from '../../../../machine/files/static-content-type.ts';
import { securityHeaders } from '../../../net/incoming/answers.ts';

/** The build names these by their content, so a name never gets other bytes. */
const neverChanges = /^chunks\/|-[A-Z\d]{8}\.[a-z\d]+$/;

/** `name` is the path below the pages folder, with forward slashes. */
export function staticHeaders(name: string, { size, mtime, mtimeMs }: Stats): OutgoingHttpHeaders {
  const type = staticContentType(name);
  const policy = /^sandbox\//i.test(name) ? sandboxHeaders : appPageHeaders;
  return {
    ...securityHeaders,
    'Content-Type': type,
    'Cache-Control': neverChanges.test(name) ? 'public, max-age=31536000, immutable' : 'no-cache',
    ETag: `W/"${size.toString(16)}-${Math.floor(mtimeMs).toString(16)}"`,
    'Last-Modified': mtime.toUTCString(),
    ...(type.startsWith('text/html') && policy),
    ...(name === 'sw.js' && { 'Service-Worker-Allowed': '/' }),
  };
}
