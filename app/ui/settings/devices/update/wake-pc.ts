import { signal } from '@preact/signals';
import { asText } from '../../../../../common/json.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { hostedShell, phoneHostPort } from '../../../foundation/hosts.ts';
import { nativePost, onNative } from '../../../foundation/link/native/native-port.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';

const phoneAnswerMs = 25_000;

/** The Android app says whether it can wake PCs by itself. */
const phoneWakes = signal(false);
onNative('status', ({ wake }) => (phoneWakes.value = wake === true));

/** The app that hosts this page reaches a sleeping PC without the help of another. */
export function hasOwnWakePath(): boolean {
  return (phoneHostPort !== undefined && phoneWakes.value) || typeof hostedShell?.wake === 'function';
}

/** Through a PC that runs, else through the app that hosts this page. */
export async function wakePc({ id, name, caps }: DeviceView): Promise<void> {
  const { wakeKey: key = '' } = caps;
  const mayWakeHere = key !== '' && hasOwnWakePath();
  if (rpc.isOpen) {
    try {
      await rpc.call('devices.wake', { id });
      return;
    } catch (error) {
      if (!mayWakeHere || !failedWith(error, 'unavailable')) throw error;
    }
  }
  if (!mayWakeHere) throw new Error(`${name} can be woken from here only while one of your PCs is reachable.`);
  if (phoneHostPort && phoneWakes.value) await wakeByPhone({ id, key, name });
  else await hostedShell?.wake?.(key, name);
}

function wakeByPhone(pc: { id: string; key: string; name: string }): Promise<void> {
  return new Promise((resolve, reject) => {
    const late = `The Tamsel app on this phone did not answer about ${pc.name}.`;
    const timer = setTimeout(finish, phoneAnswerMs, late);
    const stop = onNative('woken', ({ id, error }) => id === pc.id && finish(firstChars(asText(error), 300)));
    function finish(problem: string): void {
      clearTimeout(timer);
      stop();
      if (problem) reject(new Error(problem));
      else resolve();
    }
    if (!nativePost({ t: 'wake', ...pc }))
      finish('The Tamsel app on this phone is not ready yet – try again in a moment.');
  });
}
