// What the page will ask of parts that the runtime does not have yet. A method moves to `common/methods` with its part.

import type { Method } from '../../../../common/methods/methods.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { rpc } from './rpc.ts';

interface LaterMethods {
  'files.upload'(params: { name: string; mime?: string; dataBase64: string }): StoredFile;
  'files.uploadChunk'(params: object): { file?: StoredFile };
  'files.read'(params: { id: string; maxBytes: number }): { dataBase64: string; mime: string };
  'files.piece'(params: { id: string; offset: number }): { data: string; size: number; mime: string };
}

export type LaterMethod = keyof LaterMethods;

export function callLater<Name extends LaterMethod>(method: Name, ...[params]: Parameters<LaterMethods[Name]>) {
  return rpc.call(method as Method, params as never) as Promise<unknown> as Promise<ReturnType<LaterMethods[Name]>>;
}
