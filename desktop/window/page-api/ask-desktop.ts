import { asObject } from '../../../common/json.ts';
import type { PageShell } from '../../platform/chromium/page/page-shell.ts';

/** Questions to the desktop process, each with its answer. */
export function askDesktop(shell: PageShell): (channel: string, ...args: unknown[]) => Promise<unknown> {
  const waiting = new Map<unknown, (reply: unknown) => void>();
  let last = 0;
  shell.onMessage((channel, [id, reply]) => {
    if (channel !== 'answer') return;
    waiting.get(id)?.(reply);
    waiting.delete(id);
  });
  return async (channel, ...args) => {
    const id = ++last;
    const reply = await new Promise((resolve) => {
      waiting.set(id, resolve);
      shell.send('ask', id, channel, ...args);
    });
    const { ok, value, error } = asObject(reply);
    if (ok === true) return value;
    const { code, message } = asObject(error);
    throw Object.assign(new Error(String(message || 'The app could not do this.')), { code: code || 'internal' });
  };
}
