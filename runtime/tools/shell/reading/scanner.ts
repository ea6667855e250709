/** A place in a command text. */
export class Scanner {
  at = 0;

  constructor(readonly text: string) {}

  get done(): boolean {
    return this.at >= this.text.length;
  }

  /** Passes over what a sticky pattern matches here, and gives it; its first group, when it has one. */
  take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.at;
    const match = pattern.exec(this.text);
    if (!match) return undefined;
    this.at = pattern.lastIndex;
    return match[1] ?? match[0];
  }

  skip(pattern: RegExp): boolean {
    return this.take(pattern) !== undefined;
  }

  /** From just after an opening bracket to just after the one that closes it. */
  skipToClosing(open: '(' | '{'): void {
    const close = open === '(' ? ')' : '}';
    for (let depth = 1; depth > 0 && !this.done; ) {
      const piece = this.take(/'[^']*'|"[^"]*"|./sy);
      depth += Number(piece === open) - Number(piece === close);
    }
  }
}
