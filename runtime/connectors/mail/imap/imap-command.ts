import type { Socket } from 'node:net';
import { deferred } from '../../../../common/deferred.ts';
import { writeSocket } from '../wire/mail-socket.ts';
import type { TaggedResponse, UntaggedResponse } from './classify-response.ts';
import { ImapCommandError } from './imap-command-error.ts';
import type { CommandPart } from './imap-strings.ts';

export interface CommandResult {
  untagged: UntaggedResponse[];
  code?: string;
  text: string;
}

export interface CommandOptions {
  onCont?(text: string): void;
  /** 0 for none. */
  timeoutMs?: number;
  /** Another slice of a long literal has left, perhaps the last one. */
  onSlice?(isLast: boolean): void;
  /** Must not appear in a failure. */
  secrets?: string[];
}

const sliceBytes = 64 * 1024;

/** One command on its way, with what has come for it. */
export class ImapCommand {
  readonly untagged: UntaggedResponse[] = [];
  /** Some of it has left, so the server may carry it out. */
  written = false;
  readonly #outcome = deferred<CommandResult | Error>();
  #ended = false;
  /** Waits for the server's leave to send a literal. */
  #goAhead?: () => void;

  constructor(
    readonly tag: string,
    private readonly options: CommandOptions,
  ) {}

  get outcome(): Promise<CommandResult | Error> {
    return this.#outcome.promise;
  }

  async write(socket: Socket, parts: CommandPart[], caps: ReadonlySet<string>): Promise<void> {
    const send = (data: string | Buffer) => {
      this.written = true;
      return writeSocket(socket, data);
    };
    let line = this.tag;
    for (const part of parts) {
      if (typeof part === 'string') {
        if (/[\r\n\0]/.test(part)) throw new Error('a command has one line');
        line += ` ${part}`;
        continue;
      }
      if (caps.has('LITERAL+') || (caps.has('LITERAL-') && part.length <= 4096)) {
        await send(`${line} {${part.length}+}\r\n`);
      } else {
        const leave = deferred<void>();
        this.#goAhead = leave.resolve;
        await send(`${line} {${part.length}}\r\n`);
        await Promise.race([leave.promise, this.outcome]);
        // Refused: the server takes whatever comes next for a new command.
        if (this.#ended) return;
      }
      for (let at = 0; at < part.length; at += sliceBytes) {
        await send(part.subarray(at, at + sliceBytes));
        if (part.length > sliceBytes) this.options.onSlice?.(at + sliceBytes >= part.length);
      }
      line = '';
    }
    await send(`${line}\r\n`);
  }

  goOn(text: string): void {
    const goAhead = this.#goAhead;
    this.#goAhead = undefined;
    if (goAhead) goAhead();
    else this.options.onCont?.(text);
  }

  end(answer: TaggedResponse | Error): void {
    const { untagged } = this;
    this.#ended = true;
    if (answer instanceof Error) this.#outcome.resolve(answer);
    else if (answer.status === 'OK') this.#outcome.resolve({ untagged, code: answer.code, text: answer.text });
    else this.#outcome.resolve(new ImapCommandError(answer, untagged, this.options.secrets));
  }
}
