import { effect, signal } from '@preact/signals';
import { countOf } from '../../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { copyText } from '../../controls/copy-text.ts';
import { together } from '../../controls/listen.ts';
import { addNoticeProvider, noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { waitingTexts } from '../../foundation/storage/waiting-texts.ts';
import { addressIsLost, connectionFacts, linkIsAway } from '../connection/connection-facts.ts';

/** A router may give the PC another address, and this page's own then leads nowhere. The numbers of a tailnet last. */
const mayChange =
  !isOnPc &&
  location.protocol === 'http:' &&
  /^(?!100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.)\d+(\.\d+){3}$/.test(location.hostname);

/** Read ahead: some browsers copy only in the very moment of a press. */
const texts = signal<string[]>([]);

/** What waits in a browser stays at the address where it was written, and no page at the PC's new one can read it. */
export function startLostAddressNotice(): () => void {
  // It cannot be fetched any more when it is needed.
  if (mayChange) void import('../../controls/copy-selected.ts').catch(() => {});
  return together(addNoticeProvider(lostAddressNotice), effect(noticeLoss), effect(readWhileLost));
}

function noticeLoss(): (() => void) | undefined {
  addressIsLost.value = false;
  if (!mayChange || !linkIsAway.value) return undefined;
  const timer = setTimeout(() => (addressIsLost.value = true), minuteMs);
  return () => clearTimeout(timer);
}

function readWhileLost(): (() => void) | undefined {
  if (!addressIsLost.value) return undefined;
  const read = async () => (texts.value = await waitingTexts());
  void read();
  const timer = setInterval(read, 3 * secondMs);
  return () => clearInterval(timer);
}

function lostAddressNotice(): StatusNotice | undefined {
  if (!addressIsLost.value) return undefined;
  const { pc } = connectionFacts();
  const waiting = texts.value;
  const help = `Is ${pc || 'your PC'} on and near? Scan the code again on the PC`;
  const first = ` · copy ${countOf(waiting.length, 'unsent text', 'unsent texts')} first`;
  return {
    // In the place of the shorter one.
    id: 'connection',
    tone: 'warn',
    priority: noticePriority.connection + 1,
    text: waiting.length > 0 ? help + first : help,
    detail: waiting.join('\n\n') || undefined,
    actions: waiting.length > 0 ? [{ label: 'Copy', run: () => copyText(waiting.join('\n\n')) }] : [],
  };
}
