import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import { secretHandlePattern } from '../../../../common/secrets/secret-handles.ts';
import { boundedCache } from '../bounded-cache.ts';
import type { Line } from './line.ts';

const bullets = '•'.repeat(8);

const keysIn = boundedCache(300, (body) => {
  const found = findSecrets(body);
  const masked = found.reduceRight(
    (text, { start, end, kind, value }) =>
      text.slice(0, start) + (kind === 'note' ? 'PRIVATE KEY ' : value.slice(0, 4)) + bullets + text.slice(end),
    body,
  );
  return { count: found.length, masked };
});

/** How many keys a line holds in the clear, and its text with them masked. */
export function hiddenKeys({ kind, body }: Pick<Line, 'kind' | 'body'>): { count: number; masked: string } {
  if (kind === 'status' || kind === 'task') return { count: 0, masked: body };
  const keys = keysIn(body);
  return kind === 'answer' ? { ...keys, masked: withoutHandles(keys.masked) } : keys;
}

/** Where the person typed a secret, they see that it stands there, not by which name agents use it. */
export function withoutHandles(answer: string): string {
  return answer.replace(secretHandlePattern, bullets);
}
