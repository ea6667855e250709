import type { JsonObject } from '../../../common/json.ts';
import { asText } from '../../../common/json.ts';
import { nativePost, onNative } from '../foundation/link/native/native-port.ts';
import { isPicture } from './host-facts.ts';

const frameLimitMs = 10_000;
const maxShotChars = 8 * 1024 * 1024;

/** Posts a message and gives the first answer of its kind that fits; nothing when there is none in time. */
function askHost(
  message: JsonObject & { t: string },
  limitMs: number,
  fits: (answer: JsonObject) => boolean = () => true,
): Promise<JsonObject | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(finish, limitMs);
    const stop = onNative(message.t, (answer) => fits(answer) && finish(answer));
    function finish(answer?: JsonObject): void {
      clearTimeout(timer);
      stop();
      resolve(answer);
    }
    if (!nativePost(message)) finish();
  });
}

/** Has the app serve a document under a policy, as a browser would get it from the runtime; gives its address. */
export async function nativeFrame(key: string, html: string, policy: string): Promise<string> {
  const answer = await askHost({ t: 'frame', key, html, policy }, frameLimitMs, (frame) => frame.key === key);
  if (answer?.ok !== true) throw new Error('The app did not take the frame.');
  return new URL(`/sandbox/frame/${key}`, location.href).href;
}

/** What the phone shows, as a data address. */
export async function requestScreenshot(limitMs = 2000): Promise<string | null> {
  const data = asText((await askHost({ t: 'shot' }, limitMs))?.data);
  return data.length <= maxShotChars && isPicture(data) ? data : null;
}
