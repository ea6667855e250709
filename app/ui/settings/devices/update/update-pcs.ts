import { signal } from '@preact/signals';
import { errorText } from '../../../../../common/errors.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { type UpdateResult, updateNotice } from './update-texts.ts';

const noticeMs = 10_000;

/** The PCs that are asked right now. */
const asked = signal<ReadonlySet<string>>(new Set());

export function isUpdating({ id }: DeviceView): boolean {
  return asked.value.has(id);
}

/** This PC comes last: its update may end the app. */
export async function updatePcs(devices: readonly DeviceView[]): Promise<void> {
  const results = await Promise.all(devices.filter(({ self }) => !self).map(update));
  for (const device of devices) if (device.self) results.push(await update(device));
  showToast(updateNotice(results), noticeMs);
}

async function update({ id, name, self }: DeviceView): Promise<UpdateResult> {
  asked.value = new Set([...asked.peek(), id]);
  try {
    return { name, answer: await rpc.call('system.update', self ? {} : { device: id }) };
  } catch (error) {
    return { name, error: errorText(error) };
  } finally {
    asked.value = new Set([...asked.peek()].filter((other) => other !== id));
  }
}
