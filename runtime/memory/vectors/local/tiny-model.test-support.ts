import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { sha256Hex } from '../../../../machine/encodings.ts';

export function fixtureLines(name: string): string[] {
  return readFileSync(new URL(`fixtures/${name}`, import.meta.url), 'utf8')
    .split('\n')
    .slice(0, -1);
}

const vocab = fixtureLines('pieces.tsv')
  .map((line) => line.split('\t'))
  .map(([piece, score]) => [piece, Number(score)]);

export const tinyTokenizer = { model: { type: 'Unigram', unk_id: 3, vocab } };

// Protocol buffers, by the field numbers of onnx.proto.
const varint = (value: number): number[] => (value < 128 ? [value] : [(value & 127) | 128, ...varint(value >>> 7)]);
const int = (field: number, value: number) => Buffer.from([...varint(field << 3), ...varint(value)]);
function bytes(field: number, ...parts: (Buffer | string)[]): Buffer {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part)));
  return Buffer.concat([Buffer.from([...varint((field << 3) | 2), ...varint(body.length)]), body]);
}
const node = (op: string, inputs: string[], output: string) =>
  bytes(1, ...inputs.map((input) => bytes(1, input)), bytes(2, output), bytes(4, op));
const port = (field: number, name: string, type: number) =>
  bytes(field, bytes(1, name), bytes(2, bytes(1, int(1, type))));

/** An ONNX model that gives each piece a dimension of its own. Each of the `detours` makes a run slower, and no other. */
export function tinyModel(detours = 0): Buffer {
  const size = vocab.length;
  const identity = Float32Array.from({ length: size * size }, (_, at) => Number(at % (size + 1) === 0));
  const [float, int64] = [1, 7];
  const graph = bytes(
    7,
    node('Gather', ['table', 'input_ids'], 'x0'),
    ...Array.from({ length: detours }, (_, at) => node('MatMul', [`x${at}`, 'table'], `x${at + 1}`)),
    bytes(2, 'tiny'),
    bytes(5, int(1, size), int(1, size), int(2, float), bytes(8, 'table'), bytes(9, Buffer.from(identity.buffer))),
    port(11, 'input_ids', int64),
    port(11, 'attention_mask', int64),
    port(12, `x${detours}`, float),
  );
  return Buffer.concat([int(1, 8), bytes(8, int(2, 13)), graph]);
}

/** Plays the site of the downloads. `damaged` serves other bytes than its checksums name. */
export async function tinyModelHub(model = tinyModel(), { damaged = false } = {}) {
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    const file = url.endsWith('.onnx') ? model : Buffer.from(JSON.stringify(tinyTokenizer));
    const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${sha256Hex(damaged ? '' : file)}\nsize ${file.length}\n`;
    response.end(url.includes('/raw/') ? pointer : file);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return { asked, env: { TAMSEL_MODEL_HUB: `http://127.0.0.1:${(server.address() as AddressInfo).port}` } };
}
