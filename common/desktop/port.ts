/** One end of a pair. What is posted at one end arrives at the other, in order. Neither side changes it afterwards. */
export interface Port {
  post(message: unknown): void;
  /** Both ends close. */
  close(): void;
  /** What came before the first listener is kept for it. */
  onMessage(listener: (message: unknown) => void): void;
  /** On a closed port it is called at once. */
  onClose(listener: () => void): void;
}
