import type { Socket } from 'node:dgram';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';

export const answerMs = 2000;

export interface Target {
  host: string;
  port: number;
}

interface Exchange<Answer> {
  to: Target;
  message: Uint8Array;
  /** Nothing for a datagram that is no answer: the wait goes on. */
  accept(datagram: Buffer, from: string): Answer | undefined;
  /** Get the message first, and may be out of reach. */
  also?: Target[];
  timers?: Timers;
}

/** Sends once and waits for the first answer that counts. */
export function udpExchange<Answer>(
  socket: Socket,
  { to, message, accept, also = [], timers = unrefTimers }: Exchange<Answer>,
): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const timer = timers.set(() => end(undefined), answerMs);
    const end = (answer: Answer | undefined) => {
      timers.clear(timer);
      resolve(answer);
    };
    socket.on('message', (datagram, { address }) => {
      const answer = accept(datagram, address);
      if (answer !== undefined) end(answer);
    });
    for (const { host, port } of also) socket.send(message, port, host, () => {});
    socket.send(message, to.port, to.host, (error) => error && end(undefined));
  });
}
