import { signal } from '@preact/signals';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';

interface PhoneAudio {
  on: boolean;
  available: boolean;
  title: string;
  text: string;
}

/** Whether recordings shall hold what the phone itself plays. */
const phoneAudio = signal<PhoneAudio | null>(null);
let asked = false;

/** What the phone's app offers; nothing elsewhere, and until it has answered. */
export function phoneAudioOption(): PhoneAudio | null {
  if (phoneHostPort && !asked) {
    asked = true;
    onNative('phoneAudio', readPhoneAudio);
    nativePost({ t: 'phoneAudio' });
  }
  return phoneAudio.value;
}

export function setPhoneAudio(on: boolean): boolean {
  return nativePost({ t: 'phoneAudio', on });
}

function readPhoneAudio({ on, available, title, text }: JsonObject): void {
  if (typeof on !== 'boolean' || typeof available !== 'boolean') return;
  phoneAudio.value = {
    on,
    available,
    title: firstChars(asText(title), 80) || 'Include phone audio',
    text: firstChars(asText(text), 400),
  };
}
