import { join, resolve } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { HostAdapter } from '../../common/desktop/host-adapter.ts';
import { checkReceiver, type Receiver } from '../../common/feedback/receiver.ts';
import { tryParseJson } from '../../common/json.ts';
import { readFileSync } from '../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import type { Outside } from './outside.ts';

interface Place {
  paths: { resources: string };
  host: HostAdapter;
  outside: Outside;
}

/** A packaged build sends only where it was built to send. */
export function receiverPath({ paths, host, outside }: Place): string {
  const other = !host.app.packaged && outside.env.OSTREL_FEEDBACK_RECEIVER;
  return other ? resolve(other) : join(paths.resources, 'feedback', 'receiver.json');
}

/** Nothing in a build that ships no valid receiver: then nothing goes to the maker. */
export function readReceiver(place: Place): Receiver | undefined {
  return checkReceiver(tryParseJson(attempt(() => readFileSync(receiverPath(place), 'utf8')) ?? ''));
}

export function writeReceiverFile(path: string, { publicKey, project, apiKey, endpoint }: Receiver): void {
  writeFileAtomic(path, `${JSON.stringify({ publicKey, project, apiKey, endpoint }, null, 2)}\n`);
}
