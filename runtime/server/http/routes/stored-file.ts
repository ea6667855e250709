import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { parseByteRange } from '../../../../common/byte-range.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { type CallerScope, isOwnWindowOrDevice } from '../../../../common/rpc.ts';
import { regularFile } from '../../../../machine/files/regular-file.ts';
import { ownOriginal } from '../../../media/vision/photos-for-others.ts';
import { HttpError, requireMethod, securityHeaders } from '../../../net/incoming/answers.ts';
import { bearerToken } from '../../../net/incoming/bearer-token.ts';
import { countAsKnown } from '../../../net/incoming/bounded-server.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { Services } from '../../../services.ts';
import { fetchStoredFile, fetchUnknownFile } from '../../../sync/fetch-stored-file.ts';
import { colleagueFileView } from '../../../visibility/colleague-file-view.ts';
import { sendFileBytes } from '../send-file.ts';
import type { TokenChecks } from '../token-checks.ts';
import { refuseWithoutToken } from './bearer-gate.ts';

const mediaType = /^[a-z\d][\w!#$&^.+-]{0,63}\/[a-z\d][\w!#$&^.+-]{0,126}$/i;

/** Anybody can have sent the file, and it is served from the app's own origin: nothing in it may run. */
const filePolicy =
  "default-src 'none'; img-src 'self' data: blob:; media-src 'self' blob:; style-src 'unsafe-inline'; font-src data:; sandbox";

/**
 * `GET /files/<sha256>`. A picture or a player cannot send a header: the app's own page puts a ticket into the query, and
 * a program may put its token there.
 */
export async function serveStoredFile(
  request: IncomingMessage,
  response: ServerResponse,
  facts: RequestFacts,
  { services, tokens }: { services: Services; tokens: TokenChecks },
  asked: string,
): Promise<void> {
  requireMethod(request.method, ['GET', 'HEAD']);
  const query = facts.url.searchParams;
  const ticket = query.get('ticket');
  const token = bearerToken(request.headers.authorization) ?? query.get('token') ?? undefined;
  const shown = ticket ? services.pwa.holderOf(ticket) : token;
  const scope = tokens.authenticate(shown, facts) ?? refuseWithoutToken();
  if (scope.kind === 'owner') countAsKnown(request.socket);
  const isSaved = query.get('download') === '1';
  const opened = isSaved && isOwnWindowOrDevice(scope) ? 'person' : undefined;
  const sha256 = opened ? ownOriginal(services, asked) : asked;
  if (scope.kind !== 'person') await sayWhy(() => fetchUnknownFile(services, sha256, opened));
  const file = fileFor(services, scope, sha256);
  const path = services.files.path(sha256);
  const { size } = await storedBytes(services, path, sha256);
  const headers = headersOf(file, isSaved ? 'attachment' : 'inline');
  if (request.headers['if-none-match'] === headers.ETag) {
    response.writeHead(304, headers).end();
    return;
  }
  const range = parseByteRange(request.headers.range, size);
  if (range === 'invalid') {
    throw new HttpError(416, 'bad_request', 'Range not satisfiable.', { 'Content-Range': `bytes */${size}` });
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  if (range) headers['Content-Range'] = `bytes ${start}-${end}/${size}`;
  response.writeHead(range ? 206 : 200, { ...headers, 'Content-Length': end - start + 1 });
  sendFileBytes(response, path, start, end);
}

/** A file hidden from a colleague reads exactly like one that does not exist. */
function fileFor(services: Services, scope: CallerScope, sha256: string): StoredFile {
  const view = scope.kind === 'person' ? colleagueFileView(services, scope.personId, sha256) : {};
  const file = view && services.files.get(sha256);
  if (!file) throw new HttpError(404, 'not_found', 'This file does not exist.');
  return { ...file, name: view.name ?? file.name };
}

async function storedBytes(services: Services, path: string, sha256: string): Promise<{ size: number }> {
  const fetched = () => sayWhy(() => fetchStoredFile(services, sha256));
  const stats = (await regularFile(path)) ?? ((await fetched()) && (await regularFile(path)));
  if (!stats) throw new HttpError(404, 'not_found', 'The stored file is missing.');
  return stats;
}

async function sayWhy<Result>(fetch: () => Promise<Result>): Promise<Result> {
  try {
    return await fetch();
  } catch (error) {
    throw error instanceof OstrelError ? new HttpError(409, error.code, error.message) : error;
  }
}

function headersOf({ id, name, mime }: StoredFile, kind: 'attachment' | 'inline'): OutgoingHttpHeaders {
  return {
    ...securityHeaders,
    'Content-Type': mediaType.test(mime) ? mime : 'application/octet-stream',
    'Content-Disposition': `${kind}; ${fileNameParameters(name)}`,
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'private, max-age=86400',
    ETag: `"${id}"`,
    // A browser's own PDF viewer does not start in a sandbox.
    ...(mime.toLowerCase() !== 'application/pdf' && { 'Content-Security-Policy': filePolicy }),
  };
}

function fileNameParameters(given: string): string {
  // The cut can leave half a surrogate pair, which has no percent-encoding.
  const name = given.slice(0, 200).replace(/[\x00-\x1f\x7f"\\\p{Cs}]/gu, '_') || 'file';
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `filename="${name.replace(/[^ -~]/gu, '_')}"; filename*=UTF-8''${encoded}`;
}
