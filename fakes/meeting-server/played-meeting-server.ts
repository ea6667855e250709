import type { Guest, Said } from '../../meet/guest.ts';
import { MeetingServer } from '../../meet/meeting-server.ts';
import type { Fields } from '../../meet/proofs.ts';

/** What the server is about to send. Gives what it sends instead. */
type Tamper = (message: Said, to: string) => Said[];

interface Options {
  port?: number;
  /** The highest version of its protocol. */
  max?: number;
}

/** The app's own meeting server, which says and hears what a test wants. */
export class PlayedMeetingServer extends MeetingServer {
  /** Changes, repeats or drops what it sends. */
  tamper?: Tamper;
  /** Hears what devices say to it, but for what tunnels carry. */
  heard?: (message: Fields, from: string) => void;
  /** No more tunnels today, and an end to those that pass so many bytes. */
  dailyBytes = Number.POSITIVE_INFINITY;
  /** The code with which it closes each new connection. */
  turnsAway?: number;
  /** What all tunnels have carried. */
  relayedBytes = 0;

  private constructor(private readonly options: Options) {
    super();
  }

  static async start(options: Options = {}): Promise<PlayedMeetingServer> {
    const server = new PlayedMeetingServer(options);
    await server.listen(options.port ?? 0, '127.0.0.1');
    return server;
  }

  get url(): string {
    return `ws://127.0.0.1:${this.port}`;
  }

  /** The fingerprints of those that are here. */
  get present(): string[] {
    return [...this.guests.keys()];
  }

  /** Sealed to this, only the device can open it. */
  boxOf(fingerprint: string): string {
    return String(this.guests.get(fingerprint)?.entry().box);
  }

  tell(fingerprint: string, message: Said): void {
    this.guests.get(fingerprint)?.send(message);
  }

  /** Reads nothing more of what devices say. */
  goDeaf(): void {
    for (const socket of this.sockets.clients) socket.pause();
  }

  protected override get version(): number {
    return this.options.max ?? 2;
  }

  protected override say(to: Guest, message: Said, left?: () => void): void {
    if (this.turnsAway && !to.fingerprint) to.socket.close(this.turnsAway);
    else for (const each of this.tamper?.(message, to.fingerprint) ?? [message]) super.say(to, each, left);
  }

  protected override take(guest: Guest, message: Fields): void {
    this.heard?.(message, guest.fingerprint);
    super.take(guest, message);
  }

  protected override mayAsk(): boolean {
    return true;
  }

  protected override hasRoomFor(bytes: number): boolean {
    this.relayedBytes += bytes;
    return this.relayedBytes < this.dailyBytes;
  }
}
