import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';

/** Of the shell protocol's packets. */
const kinds = { stdin: 0, stdout: 1, stderr: 2, exit: 3, closeStdin: 4 } as const;
const headBytes = 24;
const packetBytes = 60_000;

interface Stream {
  child: ChildProcess;
  /** Each kind of output has packets of its own; else all of it is one stream. */
  isSplit: boolean;
  rest: Buffer;
  queue: (Buffer | 'end')[];
  isFree: boolean;
}

/** The phone's end of a connection from an adb server. Each service is a command line. */
export function answerAdb(socket: Socket, name: string, run: (line: string) => ChildProcess): void {
  const streams = new Map<number, Stream>();
  let rest: Buffer = Buffer.alloc(0);
  let lastId = 0;
  const send = (command: string, mine: number, theirs: number, payload: Buffer = Buffer.alloc(0)) => {
    const head = Buffer.alloc(headBytes);
    const id = Buffer.from(command).readUInt32LE();
    const sum = payload.reduce((total, byte) => (total + byte) >>> 0, 0);
    const words = [id, mine, theirs, payload.length, sum, (id ^ 0xffff_ffff) >>> 0];
    for (const [at, word] of words.entries()) head.writeUInt32LE(word, at * 4);
    if (socket.writable) socket.write(Buffer.concat([head, payload]));
  };
  const pump = (id: number, theirs: number) => {
    const stream = streams.get(id);
    const next = stream?.isFree ? stream.queue.shift() : undefined;
    if (!stream || !next) return;
    if (next === 'end') {
      send('CLSE', id, theirs);
      streams.delete(id);
    } else {
      stream.isFree = false;
      send('WRTE', id, theirs, next);
    }
  };
  const begin = (service: string, theirs: number) => {
    const [, kind = '', line = ''] = /^([^:]+):([^\0]*)/.exec(service) ?? [];
    if (!/^(?:shell|exec)/.test(kind)) return send('CLSE', 0, theirs);
    const id = ++lastId;
    const isSplit = kind.startsWith('shell,v2');
    const child = run(line);
    const stream: Stream = { child, isSplit, rest: Buffer.alloc(0), queue: [], isFree: true };
    streams.set(id, stream);
    const push = (type: number, data: Buffer) => {
      for (let at = 0; at < data.length; at += packetBytes) {
        const part = data.subarray(at, at + packetBytes);
        stream.queue.push(isSplit ? packet(type, part) : part);
      }
      pump(id, theirs);
    };
    send('OKAY', id, theirs);
    child.stdin?.on('error', () => {});
    child.stdout?.on('data', (data: Buffer) => push(kinds.stdout, data));
    child.stderr?.on('data', (data: Buffer) => push(kinds.stderr, data));
    child.on('close', (code) => {
      if (isSplit) push(kinds.exit, Buffer.of(code ?? 1));
      stream.queue.push('end');
      pump(id, theirs);
    });
  };

  socket.on('error', () => {});
  socket.on('close', () => {
    for (const { child } of streams.values()) child.kill('SIGKILL');
  });
  socket.on('data', (data) => {
    rest = Buffer.concat([rest, data]);
    while (rest.length >= headBytes && rest.length >= headBytes + rest.readUInt32LE(12)) {
      const [command, theirs, mine] = [rest.toString('latin1', 0, 4), rest.readUInt32LE(4), rest.readUInt32LE(8)];
      const payload = rest.subarray(headBytes, headBytes + rest.readUInt32LE(12));
      rest = rest.subarray(headBytes + payload.length);
      const stream = streams.get(mine);
      if (command === 'CNXN') {
        const facts = `device::ro.product.name=${name};ro.product.model=${name};ro.product.device=${name};features=shell_v2,cmd`;
        send('CNXN', 0x0100_0001, 1024 * 1024, Buffer.from(facts));
      } else if (command === 'OPEN') begin(payload.toString(), theirs);
      else if (command === 'WRTE' && stream) {
        takeInput(stream, payload);
        send('OKAY', mine, theirs);
      } else if (command === 'OKAY' && stream) {
        stream.isFree = true;
        pump(mine, theirs);
      } else if (command === 'CLSE' && stream) {
        stream.child.kill('SIGKILL');
        streams.delete(mine);
      }
    }
  });
}

function packet(type: number, data: Buffer): Buffer {
  const head = Buffer.alloc(5);
  head[0] = type;
  head.writeUInt32LE(data.length, 1);
  return Buffer.concat([head, data]);
}

function takeInput(stream: Stream, data: Buffer): void {
  const { stdin } = stream.child;
  if (!stream.isSplit) {
    stdin?.write(data);
    return;
  }
  stream.rest = Buffer.concat([stream.rest, data]);
  while (stream.rest.length >= 5 && stream.rest.length >= 5 + stream.rest.readUInt32LE(1)) {
    const end = 5 + stream.rest.readUInt32LE(1);
    if (stream.rest[0] === kinds.stdin) stdin?.write(stream.rest.subarray(5, end));
    if (stream.rest[0] === kinds.closeStdin) stdin?.end();
    stream.rest = stream.rest.subarray(end);
  }
}
