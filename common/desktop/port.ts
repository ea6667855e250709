/** One end of a pair. What is posted at one end arrives at the other, in order, as a copy. */
export interface Port {
  post(message: unknown): void;
  close(): void;
  /** What came before the first listener is kept for it. */
  onMessage(listener: (message: unknown) => void): void;
  onClose(listener: () => void): void;
}
