export type CloseAnswer = 'close' | 'hide' | 'minimize';

/** Keeps the page of a voice call running when the person closes its window. */
export class VoiceKeeper {
  #live = false;
  /** The window was closed, and waits for the call to end. */
  #closesAfter = false;
  #closing = false;

  constructor(private readonly keptBy: 'hide' | 'minimize') {}

  closeAsked(): CloseAnswer {
    if (this.#closing || !this.#live) return 'close';
    this.#closesAfter = true;
    return this.keptBy;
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
