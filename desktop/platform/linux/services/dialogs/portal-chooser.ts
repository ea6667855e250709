import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { Variant } from '@jellybrick/dbus-next';
import { attempt } from '../../../../../common/attempt.ts';
import { deferred } from '../../../../../common/deferred.ts';
import type { Dialogs } from '../../../services.ts';
import { type Bus, type BusObject, entryOf } from '../bus.ts';

const portal: BusObject = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const byPattern = 0;

/** The desktop's own dialog for files. Fails where there is none. */
export async function chooseByPortal(
  bus: Bus,
  { kind, title, many = false }: Parameters<Dialogs['choose']>[0],
  parent: string,
): Promise<string[]> {
  const token = `tamsel${randomBytes(8).toString('hex')}`;
  const path = `${portal.path}/request/${bus.id.slice(1).replaceAll('.', '_')}/${token}`;
  const answered = deferred<string[]>();
  const stop = await bus.listen({ ...portal, path, interface: 'org.freedesktop.portal.Request' }, (_, body) =>
    answered.resolve(chosenPaths(body[1])),
  );
  const pictures = [[pictureFilter.name, pictureFilter.patterns.map((pattern) => [byPattern, pattern])]];
  const options = {
    handle_token: new Variant('s', token),
    multiple: new Variant('b', many),
    directory: new Variant('b', kind === 'folder'),
    ...(kind === 'images' && { filters: new Variant('a(sa(us))', pictures) }),
  };
  try {
    await bus.call(portal, 'OpenFile', 'ssa{sv}', parent, title ?? titles[kind], options);
    return await answered.promise;
  } finally {
    stop();
  }
}

export const titles = { files: 'Choose files', images: 'Choose photos and videos', folder: 'Choose a folder' };

const pictureEndings = [
  'png',
  'jpg',
  'jpeg',
  'gif',
  'webp',
  'avif',
  'heic',
  'heif',
  'svg',
  'bmp',
  'tif',
  'tiff',
  'mp4',
  'm4v',
  'mov',
  'webm',
  'mkv',
  'avi',
  'mpg',
  'mpeg',
  'wmv',
  '3gp',
  'ogv',
];
export const pictureFilter = {
  name: 'Photos and videos',
  patterns: pictureEndings.flatMap((ending) => [`*.${ending}`, `*.${ending.toUpperCase()}`]),
};

function chosenPaths(results: unknown): string[] {
  const files = entryOf(results, 'uris');
  return Array.isArray(files) ? files.flatMap((file) => attempt(() => fileURLToPath(String(file))) ?? []) : [];
}
