import { signal } from '@preact/signals';
import { errorText } from '../../../../../common/errors.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import type { UpdateState } from '../../../../../common/records/update-state.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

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

/** What came of asking one PC to update itself. */
interface UpdateResult {
  name: string;
  answer?: UpdateState;
  error?: string;
}

interface Notice {
  title: string;
  body?: string;
  tone?: 'error';
}

export function updateNotice(results: readonly UpdateResult[]): Notice {
  const [only] = results;
  if (only && results.length === 1) return noticeOf(only);
  const failed = results.some(({ answer, error }) => error || answer?.status === 'error');
  return {
    title: `Updating ${results.filter(goesOn).length} of ${results.length} PCs`,
    body: results.map((result) => `${result.name}: ${wordOf(result)}`).join(' · '),
    tone: failed ? 'error' : undefined,
  };
}

function noticeOf({ name, answer, error }: UpdateResult): Notice {
  if (!answer) return { title: `${name} could not update`, body: error, tone: 'error' };
  const { status, version, message } = answer;
  const newer = newVersion(answer);
  if (isByHand(answer)) {
    return {
      title: `${name}: update${newer} available`,
      body: 'That PC installs it by hand – Settings › About there.',
    };
  }
  switch (status) {
    case 'current':
      return {
        title: `${name}: already the newest official version${inBrackets(version)}`,
        body: 'A newer number elsewhere is a local build, not an official update.',
      };
    case 'available':
    case 'downloading':
      return { title: `${name} is downloading${newer}`, body: 'It installs it and starts again by itself.' };
    case 'downloaded':
    case 'installing':
      return { title: `${name} is installing${newer}`, body: 'It closes and starts again by itself.' };
    case 'error':
      return { title: `${name} could not update`, body: message || 'Its updater reported an error.', tone: 'error' };
    case 'development':
      return { title: `${name} runs a development build`, body: 'It has no updater.', tone: 'error' };
    case 'checking':
    case 'idle':
      return {
        title: `${name} is checking for the update`,
        body: 'It installs a newer version by itself when it finds one.',
      };
    default:
      return {
        title: `${name} got the update request`,
        body: 'Its Tamsel is older and does not say what it found; it installs a newer official version by itself.',
      };
  }
}

/** Among several. */
function wordOf({ answer, error }: UpdateResult): string | undefined {
  if (!answer) return error;
  const { status, version, message } = answer;
  const newer = newVersion(answer);
  if (isByHand(answer)) return `install${newer} by hand`;
  switch (status) {
    case 'current':
      return `already the newest${inBrackets(version)}`;
    case 'available':
    case 'downloading':
      return `downloading${newer}`;
    case 'downloaded':
    case 'installing':
      return `installing${newer}`;
    case 'error':
      return message ? `could not update: ${message}` : 'could not update';
    case 'development':
      return 'development build';
    case 'checking':
    case 'idle':
      return 'checking';
    default:
      return 'asked';
  }
}

function goesOn({ answer }: UpdateResult): boolean {
  return (
    answer !== undefined && !isByHand(answer) && !['current', 'error', 'development'].includes(answer.status ?? '')
  );
}

function isByHand({ status, automaticInstall }: UpdateState): boolean {
  return status === 'available' && automaticInstall === false;
}

function newVersion({ availableVersion }: UpdateState): string {
  return availableVersion ? ` ${availableVersion}` : '';
}

function inBrackets(version: string | undefined): string {
  return version ? ` (${version})` : '';
}
