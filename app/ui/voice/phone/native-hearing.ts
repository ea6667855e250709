import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';
import { base64Of } from '../../data/files/base64.ts';
import { hostFeature, nativePost, onNative } from '../../foundation/link/native/native-port.ts';

const maxBytes = 8 * 1024 * 1024;
const answerLimitMs = 70_000;
let lastRequest = 0;

interface HostPort {
  can(feature: string): boolean;
  send(message: JsonObject & { t: string }): boolean;
  on(kind: string, handler: (message: JsonObject) => void): () => void;
}

/** The phone's own speech recognition, which needs no PC. */
export class NativeHearing {
  constructor(private readonly port: HostPort) {}

  ready(): boolean {
    return this.port.can('hear');
  }

  /** Nothing when the phone cannot say what it heard: then a PC is asked. */
  async hear(recording: Blob, language?: string): Promise<string | undefined> {
    const mime = recording.type.split(';', 1)[0]?.trim().toLowerCase();
    if (!this.ready() || mime !== 'audio/wav' || recording.size === 0 || recording.size > maxBytes) return undefined;
    const id = `h${Date.now().toString(36)}${(++lastRequest).toString(36)}`;
    const data = await base64Of(recording);
    return new Promise((resolve) => {
      const stop = this.port.on('heard', (answer) => answer.id === id && finish(answer));
      const timer = setTimeout(finish, answerLimitMs);
      function finish(answer: JsonObject = {}): void {
        clearTimeout(timer);
        stop();
        const isText = typeof answer.text === 'string' && answer.error === undefined;
        resolve(isText ? asText(answer.text).trim() : undefined);
      }
      if (!this.port.send({ t: 'hear', id, data, mime, ...(language && { language }) })) finish();
    });
  }
}

export const nativeHearing = new NativeHearing({ can: hostFeature, send: nativePost, on: onNative });
