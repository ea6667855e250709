/** The lines of a stream of events. It looks at each character once, however the stream is cut into pieces. */
export class LineSplitter {
  unfinished = '';
  #afterReturn = false;

  /** The lines that this piece completes. */
  take(text: string): string[] {
    if (!text) return [];
    const lines = (this.#afterReturn && text[0] === '\n' ? text.slice(1) : text).split(/\r\n?|\n/);
    this.#afterReturn = text.endsWith('\r');
    lines[0] = this.unfinished + lines[0];
    this.unfinished = lines.pop() ?? '';
    return lines;
  }
}
