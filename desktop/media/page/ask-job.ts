/** A failure with a reason that the desktop process knows. */
export class TaskFailure extends Error {
  constructor(readonly reason: string) {
    super(reason);
  }
}

/** Tells why the task failed, should it fail from there on. */
export type Step = (reason: string) => void;

// Addresses are relative to the job's page.

export async function readSpec<Spec>(): Promise<Spec> {
  return (await succeeded(fetch('spec'))).json();
}

export async function post(action: string, body: BodyInit, type = 'application/octet-stream'): Promise<Response> {
  return succeeded(fetch(action, { method: 'POST', body, headers: { 'Content-Type': type } }));
}

export function postJson(action: string, value: object): Promise<Response> {
  return post(action, JSON.stringify(value), 'application/json');
}

/** The job's file from one byte to another, both included, or to its end. */
export async function readInput(first = 0, last = Number.POSITIVE_INFINITY): Promise<Blob> {
  const parts: Blob[] = [];
  let type = '';
  // An answer may hold less than was asked for.
  for (let at = first, end = last; at <= end; ) {
    const answer = await fetch('video', { headers: { Range: `bytes=${at}-${Number.isFinite(end) ? end : ''}` } });
    const size = Number(/\/(\d+)$/.exec(answer.headers.get('Content-Range') ?? '')?.[1]);
    if (answer.status === 416 && size === 0) break;
    const part = await answer.blob();
    if (answer.status !== 206 || part.size === 0) throw new Error(`The file was not given: ${answer.status}`);
    type = part.type;
    parts.push(part);
    at += part.size;
    end = Math.min(end, size - 1);
  }
  return new Blob(parts, { type });
}

async function succeeded(asked: Promise<Response>): Promise<Response> {
  const answer = await asked;
  if (!answer.ok) throw new Error(`The desktop answered ${answer.status}`);
  return answer;
}
