import type { ModelRequest } from '../../fakes/model-server/model-request.ts';

/** A request in the order in which providers cache it: tools, system prompt, messages. */
export function cachedText({ body }: ModelRequest): string {
  const parts = [body.tools, body.system ?? body.instructions, body.messages ?? body.input].flat();
  return parts.map((part) => JSON.stringify(part)).join();
}

/** How many characters at the start of a request repeat the one before it. */
export function repeatedChars(before: string, next: string): number {
  let count = 0;
  while (count < before.length && before[count] === next[count]) count++;
  return count;
}
