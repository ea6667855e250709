import { readShellAddress, shellAddress } from '../../../common/desktop/shell-addresses.ts';
import { type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { PageAnswer, PageRequest } from '../../platform/shell.ts';
import { fileAnswer } from '../addresses/file-answer.ts';
import type { WorkerJob } from './worker-job.ts';

export interface Posted {
  body: Uint8Array;
  type: string;
  /** Where the piece belongs, as the page says. */
  at: string;
}

interface JobSite<Job extends WorkerJob> {
  host: string;
  script: { path: string; read(): Promise<string> };
  running(): Job | undefined;
  /** What the page is to do. */
  spec(job: Job): JsonObject;
  /** What the page may send; each answers with a status. */
  posts: Record<string, (job: Job, posted: Posted) => number | PageAnswer | Promise<number | PageAnswer>>;
  onRequest?(job: Job): void;
}

const always = { 'X-Content-Type-Options': 'nosniff', 'Cache-Control': 'no-store' };
const pagePolicy =
  "default-src 'none'; script-src 'self'; connect-src 'self'; media-src 'self'; img-src 'self'; base-uri 'none'; form-action 'none'";

export function jobAddress(host: string, { number }: Pick<WorkerJob, 'number'>): string {
  return shellAddress('ot-file', host, `/job/${number}/`);
}

/** Answers a worker's page. A page of an earlier job that goes on talking gets only 410. */
export async function serveJob<Job extends WorkerJob>(site: JobSite<Job>, request: PageRequest): Promise<PageAnswer> {
  const { method, url } = request;
  const { scheme, host, path = '' } = readShellAddress(url) ?? {};
  if (scheme !== 'ot-file' || host !== site.host) return status(URL.canParse(url) ? 404 : 400);
  if (path === site.script.path) {
    return method === 'GET' ? content('text/javascript; charset=utf-8', await site.script.read()) : status(405);
  }
  const [, number, action = ''] = /^\/job\/(\d{1,9})\/([a-z]*)$/.exec(path) ?? [];
  const post = Object.hasOwn(site.posts, action) ? site.posts[action] : undefined;
  if (!number || !(post || ['', 'spec', 'video'].includes(action))) return status(404);
  const job = site.running();
  if (!job || job.settled || Number(number) !== job.number) return status(410);
  const methods = post ? ['POST'] : action === 'video' ? ['GET', 'HEAD'] : ['GET'];
  if (!methods.includes(method)) return status(405);
  site.onRequest?.(job);
  if (!post) return jobPart(site, job, action, request);
  const answer = await post(job, {
    body: request.body ?? new Uint8Array(),
    type: request.headers['content-type'] ?? '',
    at: new URL(url).searchParams.get('at') ?? '',
  });
  return typeof answer === 'number' ? status(answer) : answer;
}

export function content(type: string, body: string): PageAnswer {
  return { status: 200, headers: { ...always, 'Content-Type': type }, body };
}

export function readReport({ body }: Posted, maxBytes: number): unknown {
  return body.length > maxBytes ? undefined : tryParseJson(Buffer.from(body).toString());
}

function jobPart<Job extends WorkerJob>(site: JobSite<Job>, job: Job, action: string, request: PageRequest) {
  if (action === 'spec') return content('application/json', JSON.stringify(site.spec(job)));
  if (action === 'video') return jobFile(job, request);
  const page = `<!doctype html><meta charset="utf-8"><body><script type="module" src="${site.script.path}"></script>`;
  const answer = content('text/html; charset=utf-8', page);
  return { ...answer, headers: { ...answer.headers, 'Content-Security-Policy': pagePolicy } };
}

function jobFile({ file: { path, size, mime }, streams }: WorkerJob, request: PageRequest): PageAnswer {
  return fileAnswer(request, {
    path,
    size,
    headers: { ...always, 'Content-Type': mime },
    onStream(stream) {
      streams.add(stream);
      stream.once('close', () => streams.delete(stream));
    },
  });
}

function status(code: number): PageAnswer {
  return { status: code, headers: always };
}
