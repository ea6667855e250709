// biome-ignore lint/style/noRestrictedImports: the one place.
import { createServer, type RequestListener, type Server, type ServerOptions } from 'node:http';
import type { Duplex } from 'node:stream';
import { maxOpenFiles } from '../../../machine/processes/max-open-files.ts';
import { GuestPlaces } from './guest-places.ts';

/** The process needs the other files for its work, and for those that it knows. */
const share = 1 / 4;
const enough = 1024;

/** A page has a few, and a home with many phones may come through one router. */
const most = {
  get all() {
    return Math.min(enough, Math.ceil(maxOpenFiles() * share));
  },
  get each() {
    return Math.ceil(this.all / 4);
  },
};

/** Of all servers together, also those that only programs of this computer reach: they use up the same files. */
const strangers = new GuestPlaces<Duplex>(most, (connection) => connection.destroy());

/** Every server of the runtime is made here, so that idle connections leave the process enough files to work with. */
export function boundedServer(options: ServerOptions = {}, answer?: RequestListener): Server {
  return createServer(options, answer).on('connection', (socket) => strangers.add(socket, socket.remoteAddress));
}

/** The other side has proved itself, or what follows has places of its own: strangers cannot take this one's any more. */
export function countAsKnown(connection: Duplex): void {
  strangers.leave(connection);
}
