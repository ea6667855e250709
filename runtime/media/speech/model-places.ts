import { join } from 'node:path';

/** Where a local speech model lies: installed, half downloaded, and while it is unpacked. */
export function modelPlaces(dataDir: string, id: string): { folder: string; part: string; unpacking: string } {
  const root = join(dataDir, 'models', 'speech');
  return { folder: join(root, id), part: join(root, `.${id}.part`), unpacking: join(root, `.${id}.unpack`) };
}
