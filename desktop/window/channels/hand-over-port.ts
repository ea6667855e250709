import type { Port } from '../../../common/desktop/port.ts';
import { errorText } from '../../../common/errors.ts';
import type { WindowChannel } from './window-channel.ts';

interface Parts {
  channel: WindowChannel;
  desktopPort(): Promise<Port | undefined>;
  log(line: string): void;
  refusal(line: string): void;
}

/** A page's own prefix, and how many runtimes it has seen end. */
const leaseForm = /^[0-9a-f]{32}\.\d{1,15}$/;

/**
 * Gives the page its port to the runtime. While that is open there is no other for the same lease, so that no script in
 * the page gets one. The runtime may close it and go on: after ids have changed, the page has to begin anew.
 */
export class PortHandOver {
  #holder?: { pageId: number; lease: string };
  #given?: Port;

  constructor(private readonly parts: Parts) {}

  async give(lease: unknown): Promise<void> {
    const { channel, log, refusal } = this.parts;
    const pageId = channel.pageId;
    if (pageId === undefined) return;
    if (typeof lease !== 'string' || !leaseForm.test(lease)) return channel.send('runtime:port', 'bad_request');
    if (this.#holder?.pageId === pageId && this.#holder.lease === lease) {
      // One whose runtime has just ended asks again before it hears so.
      if (this.#given) refusal('refused a second runtime port while the page holds a live one');
      return channel.send('runtime:port', 'in_use');
    }
    const holder = (this.#holder = { pageId, lease });
    const port = await this.parts.desktopPort().catch((error): undefined => {
      log(`runtime port failed: ${errorText(error)}`);
    });
    const isGone = channel.pageId !== pageId;
    if ((isGone || !port) && this.#holder === holder) this.#holder = undefined;
    if (isGone) port?.close();
    else if (port) {
      // The page has done with the one before, which does not say so itself.
      const before = this.#given;
      this.#given = port;
      before?.close();
      port.onClose(() => {
        if (this.#given !== port) return;
        this.#given = undefined;
        this.#holder = undefined;
      });
      channel.sendPort('runtime:port', port);
    } else channel.send('runtime:port', 'unavailable');
  }
}
