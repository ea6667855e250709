import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { Variant } from '@jellybrick/dbus-next';
import { attempt } from '../../../../../common/attempt.ts';
import { deferred } from '../../../../../common/deferred.ts';
import { throwUnavailable } from '../../../../../common/errors.ts';
import type { Dialogs } from '../../../services.ts';
import { type Bus, type BusObject, entryOf } from '../bus.ts';
import type { Programs } from '../programs.ts';

/** No path has it inside. */
const separator = '//';

interface DialogParts {
  bus: Bus | undefined;
  programs: Programs;
  /** The app ends, and with it what it still asks. */
  closing: AbortSignal;
  /** The number of the app's window that the person looks at. */
  activeWindow(): Promise<number | undefined>;
  log(line: string): void;
}

/** Windows of the desktop that ask the person. */
export class LinuxDialogs implements Dialogs {
  constructor(private readonly parts: DialogParts) {}

  async ask(question: Parameters<Dialogs['ask']>[0]): Promise<number> {
    const { title, message, detail, buttons, cancel, unasked = cancel, signal } = question;
    const text = detail ? `${message}\n\n${detail}` : message;
    const own = buttons.map((label) => `--extra-button=${label}`);
    const looks = ['--question', '--switch', '--no-markup', '--width=420'];
    const answer = await this.#zenity([...looks, `--title=${title}`, `--text=${text}`, ...own], signal);
    if (answer === undefined) {
      this.parts.log(`nobody could be asked, since zenity is missing: ${message}`);
      return unasked;
    }
    const pressed = buttons.indexOf(answer);
    return pressed < 0 ? cancel : pressed;
  }

  async choose(what: Parameters<Dialogs['choose']>[0]): Promise<string[]> {
    const { bus, activeWindow } = this.parts;
    const parent = await activeWindow();
    const byPortal = bus && chooseByPortal(bus, what, parent ? `x11:${parent.toString(16)}` : '');
    const chosen = await byPortal?.catch(() => undefined);
    return chosen ?? this.#chooseByZenity(what);
  }

  async #chooseByZenity({ kind, title = titles[kind], many }: Parameters<Dialogs['choose']>[0]): Promise<string[]> {
    const args = ['--file-selection', `--title=${title}`, `--separator=${separator}`];
    if (many) args.push('--multiple');
    if (kind === 'folder') args.push('--directory');
    if (kind === 'images') args.push(`--file-filter=${pictureFilter.name} | ${pictureFilter.patterns.join(' ')}`);
    const answer = await this.#zenity(args);
    if (answer === undefined) {
      throwUnavailable('This desktop has no dialog for files: install xdg-desktop-portal or zenity.');
    }
    return answer.split(separator).filter(Boolean);
  }

  /** What the person answered; nothing where zenity is missing. */
  async #zenity(args: string[], signal?: AbortSignal): Promise<string | undefined> {
    const { programs, activeWindow, closing } = this.parts;
    const program = programs.find('zenity');
    if (!program) return undefined;
    const parent = await activeWindow();
    const { said } = await programs.ask(
      program,
      [...args, ...(parent ? [`--attach=${parent}`, '--modal'] : [])],
      signal ? AbortSignal.any([closing, signal]) : closing,
    );
    return said;
  }
}

const portal: BusObject = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const byPattern = 0;

/** The desktop's own dialog for files. Fails where there is none. */
async function chooseByPortal(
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

const titles = { files: 'Choose files', images: 'Choose photos and videos', folder: 'Choose a folder' };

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
const pictureFilter = {
  name: 'Photos and videos',
  patterns: pictureEndings.flatMap((ending) => [`*.${ending}`, `*.${ending.toUpperCase()}`]),
};

function chosenPaths(results: unknown): string[] {
  const files = entryOf(results, 'uris');
  return Array.isArray(files) ? files.flatMap((file) => attempt(() => fileURLToPath(String(file))) ?? []) : [];
}
