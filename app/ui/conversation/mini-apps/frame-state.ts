import { canonicalJson } from '../../../../common/canonical-json.ts';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { keepAppState, readAppState } from './app-states.ts';
import type { AppBlock } from './protocol.ts';

/** The state of an app as one of its frames knows it. `onChanged` hears what another frame or window has made of it. */
export class FrameState {
  readonly #block: { messageId: string; blockIndex: number };
  /** Nothing before the app has read or stored its state. */
  #known?: string;
  readonly stop: () => void;

  constructor(
    { messageId, index }: AppBlock,
    private readonly onChanged: (state: unknown) => void,
  ) {
    this.#block = { messageId, blockIndex: index };
    const look = () => void this.#look().catch(() => {});
    this.stop = together(
      rpc.onOpen(look),
      rpc.on('block.state', (block) => block.messageId === messageId && block.blockIndex === index && look()),
    );
  }

  async read(): Promise<unknown> {
    const state = await readAppState(this.#block);
    this.#known = canonicalJson(state);
    return state;
  }

  keep(state: unknown): void {
    this.#known = canonicalJson(state);
    keepAppState(this.#block, state);
  }

  async #look(): Promise<void> {
    const known = this.#known;
    if (known === undefined) return;
    const state = await readAppState(this.#block);
    // The app may have stored a newer one while this was read.
    if (this.#known !== known || canonicalJson(state) === known) return;
    this.#known = canonicalJson(state);
    this.onChanged(state);
  }
}
