// The address that the app is packaged with, on the PC of clean-pc.sh.
import { createReadStream } from 'node:fs';
import http from 'node:http';
import { basename, join } from 'node:path';

http
  .createServer(({ url = '' }, response) => {
    const file = createReadStream(join('/shared/feed', basename(url)));
    file.on('error', () => response.writeHead(404).end()).pipe(response);
  })
  .listen(4999, '127.0.0.1');
