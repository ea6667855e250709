// biome-ignore lint/style/noRestrictedImports: the one place.
import { createServer, type RequestListener, type Server, type ServerOptions } from 'node:http';
import type { Duplex } from 'node:stream';
import { maxOpenFiles } from '../../../machine/processes/max-open-files.ts';
import { FairPlaces } from './guest-places.ts';

const enough = 1024;

/** By their part of the files that the process may open: it needs the others for its work, and for those that it knows. */
function placesFor(share: number, few?: number): FairPlaces<Duplex> {
  const most = {
    few,
    get all() {
      return Math.min(enough, Math.ceil(maxOpenFiles() * share));
    },
    /** A page has a few, and a home with many phones may come through one router. */
    get each() {
      return Math.ceil(this.all / 4);
    },
  };
  return new FairPlaces(most, (connection) => connection.destroy());
}

// Of all servers together, also those that only programs of this computer reach: they use up the same files.
/** They have asked nothing yet. A browser opens six connections at once. */
const silent = placesFor(1 / 4, 8);
/** They wait for an answer: a crowd that says nothing cuts off no page on a slow line. */
const asking = placesFor(1 / 8);

/** Every server of the runtime is made here, so that idle connections leave the process enough files to work with. */
export function boundedServer(options: ServerOptions = {}, answer?: RequestListener): Server {
  const server = createServer(options)
    .on('connection', (socket) => {
      silent.add(socket, socket.remoteAddress);
      socket.once('close', () => countAsKnown(socket));
    })
    .on('request', ({ socket }, response) => {
      const { remoteAddress } = socket;
      if (!silent.leave(socket)) return;
      asking.add(socket, remoteAddress);
      response.once('close', () => {
        if (asking.leave(socket) && !socket.destroyed) silent.add(socket, remoteAddress);
      });
    });
  return answer ? server.on('request', answer) : server;
}

/** The other side has proved itself, or what follows has places of its own: strangers cannot take this one's any more. */
export function countAsKnown(connection: Duplex): void {
  silent.leave(connection);
  asking.leave(connection);
}
