import { signal } from '@preact/signals';
import { asObject } from '../../../../common/json.ts';

export type AppCallResult = 'pending' | 'ok' | 'error' | 'limited' | 'too-large' | 'invalid';

/** Names and sizes only, never what a message held. */
export interface AppLogEntry {
  at: number;
  frame: string;
  name: string;
  label: string;
  /** -1 when unknown. */
  bytes: number;
  result: AppCallResult;
  ms?: number;
}

const methodLabels = {
  'ui/initialize': 'Connected',
  'ui/notifications/initialized': 'Ready',
  'ui/message': 'Posted a message to the chat',
  'ui/request-display-mode': 'Asked for another view size',
  'ui/notifications/size-changed': 'Resized',
  ping: 'Pinged the host',
  'ui/open-link': 'Asked to open a link',
};
const toolLabels = {
  ot_event: 'Sent an event to the agent',
  ot_complete: 'Finished the to-do',
  ot_state_get: 'Read its saved state',
  ot_state_set: 'Saved its state',
  ot_mermaid: 'Drew a diagram',
  ot_upload: 'Stored a file for the agent',
  ot_record: 'Asked for a recording',
  ot_rpc: 'Called the app',
  ot_listen: 'Listened to an app event',
};

/** The newest 200 of all frames, oldest first. */
export const appActivityLog = signal<AppLogEntry[]>([]);

export function logAppMessage(frame: string, data: unknown, size: number, result: AppCallResult): AppLogEntry {
  const { method, params } = asObject(data);
  const { name: tool, arguments: args } = asObject(params);
  const [name, label] =
    method === 'tools/call'
      ? (Object.entries(toolLabels).find(([known]) => known === tool) ?? ['other', 'Called an unknown tool'])
      : (Object.entries(methodLabels).find(([known]) => known === method) ?? ['other', 'Sent an unknown message']);
  const file = asObject(args).data;
  const bytes = Number.isFinite(size) ? size + (name === 'ot_upload' && file instanceof Blob ? file.size : 0) : -1;
  const entry = { at: Date.now(), frame, name, label, bytes, result };
  appActivityLog.value = [...appActivityLog.peek().slice(-199), entry];
  return entry;
}

export function finishLogEntry(entry: AppLogEntry, result: AppCallResult): void {
  const finished = { ...entry, result, ms: Math.max(0, Date.now() - entry.at) };
  appActivityLog.value = appActivityLog.peek().map((other) => (other === entry ? finished : other));
}

/** Newest first, with runs of the same call as one row. */
export function summarizeActivity(entries: AppLogEntry[]): (AppLogEntry & { count: number })[] {
  const rows: (AppLogEntry & { count: number })[] = [];
  for (const entry of entries.toReversed()) {
    const row = rows.at(-1);
    if (row?.label === entry.label && row.result === entry.result) {
      row.count++;
      row.bytes = row.bytes < 0 || entry.bytes < 0 ? -1 : row.bytes + entry.bytes;
    } else rows.push({ ...entry, count: 1 });
  }
  return rows.slice(0, 30);
}
