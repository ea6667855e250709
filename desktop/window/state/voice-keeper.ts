/** Keeps the page of a voice call running when the person closes its window. */
export class VoiceKeeper {
  #live = false;
  /** The window was closed, and waits for the call to end. */
  #closesAfter = false;
  #closing = false;

  /** A call goes on in the window, and keeps it when it is closed. */
  get keeps(): boolean {
    return this.#live && !this.#closing;
  }

  closeAsked(): 'close' | 'keep' {
    this.#closesAfter = this.keeps;
    return this.keeps ? 'keep' : 'close';
  }

  /** True when the window is to close now. */
  setLive(live: boolean): boolean {
    this.#live = live;
    const closes = !live && this.#closesAfter;
    if (closes) this.#closesAfter = false;
    return closes;
  }

  shown(): void {
    this.#closesAfter = false;
  }

  /** From now on closing means closing: the app ends. */
  letGo(): void {
    this.#closing = true;
  }
}
