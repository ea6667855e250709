import { signal } from '@preact/signals';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';

/** Whether recordings shall hold what the phone itself plays. */
interface PhoneAudio {
  on: boolean;
  available: boolean;
  title: string;
  text: string;
}

const answerLimitMs = 500;
const phoneAudio = signal<PhoneAudio | null>(null);
let answer: Promise<unknown> | undefined;

/** Only the Android app has it, which keeps the choice. Nothing until it has answered. */
export function phoneAudioOption(): PhoneAudio | null {
  if (phoneHostPort) answer ??= waitAtMost(answerLimitMs, askPhone());
  return phoneAudio.value;
}

/** The same for a recording, which may come before the app's first answer. */
export async function includesPhoneAudio(): Promise<boolean> {
  if (!phoneAudioOption()) await answer;
  const option = phoneAudio.peek();
  return Boolean(option?.on && option.available);
}

export function setPhoneAudio(on: boolean): boolean {
  return nativePost({ t: 'phoneAudio', on });
}

function askPhone(): Promise<void> {
  return new Promise((resolve) => {
    onNative('phoneAudio', ({ on, available, title, text }: JsonObject) => {
      if (typeof on !== 'boolean' || typeof available !== 'boolean') return;
      const label = firstChars(asText(title), 80) || 'Include phone audio';
      phoneAudio.value = { on, available, title: label, text: firstChars(asText(text), 400) };
      resolve();
    });
    nativePost({ t: 'phoneAudio' });
  });
}
