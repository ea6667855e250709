export interface KeyPress {
  type: 'keydown' | 'keyup';
  key: string;
  code: string;
  repeat: boolean;
  shiftKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  metaKey: boolean;
}

/** The person speaks to the makers while they hold Ctrl+Shift+F, on a Mac Command+Shift+F. */
export class FeedbackKey {
  #held = false;

  constructor(private readonly isMac: boolean) {}

  /** "swallow" is a repeat, of which nobody needs to hear. Nothing for all other keys. */
  step(press: KeyPress): 'down' | 'up' | 'swallow' | undefined {
    if (press.key.toLowerCase() !== 'f' && press.code !== 'KeyF') return undefined;
    if (press.type === 'keyup') return this.release();
    const isShortcut = (this.isMac ? press.metaKey : press.ctrlKey) && press.shiftKey && !press.altKey;
    if (!isShortcut) return undefined;
    if (press.repeat) return 'swallow';
    this.#held = true;
    return 'down';
  }

  /** Also for a window that loses the focus, and will not hear of the key any more. */
  release(): 'up' | undefined {
    const wasHeld = this.#held;
    this.#held = false;
    return wasHeld ? 'up' : undefined;
  }
}
