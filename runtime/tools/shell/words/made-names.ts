// Names that a command makes while it runs: "2026-12-03_09-12.jpg" from `$(date -r "$f" +%F_%H-%M).jpg`.

/** Stands for a piece that nobody knows before the run. It holds no slash, so the folder around it is known. */
export const madePiece = '…';

const variable = '"?\\$\\{?\\w+\\}?"?';
const printsPiece = new RegExp(
  [
    '\\$\\(\\([\\w\\s+*-]*\\)\\)',
    `\\$\\(date(?: -r ${variable})? ["']?\\+(?:[\\w.:-]*%-?[FYymdjeHMSTsabAB])+[\\w.:-]*["']?\\)`,
    `\\$\\(basename ${variable}(?: ["']?\\.\\w+["']?)?\\)`,
    `\\$\\(printf ["']?[\\w.-]*%\\d*d[\\w.-]*["']? ${variable}\\)`,
    '\\$\\{\\w+##\\*/\\}',
  ].join('|'),
  'g',
);
/** `${f%.JPG}`, `${f// /_}`: made of another name. */
const changesName = /\$\{(\w+)(?:(?:%%?|##?|,,?|\^\^?)[^${}`]*|\/\/?[^/${}`]*\/[^/${}`]*)\}/g;

export function withMadePieces(command: string): string {
  return command.replace(printsPiece, madePiece).replace(changesName, `$$$1${madePiece}`);
}

/** What a variable holds from here on: nothing when it may be another place by then, such as "..", or several words. */
export function assignedValue(command: string, name: string, value: string | undefined): string | undefined {
  if (!value || /[\s*?[\]{}]/.test(value)) return undefined;
  const isSetOnce = command.split(new RegExp(`(?<![\\w$])${name}=`)).length === 2;
  return isSetOnce ? value : /^\.|\//.test(value) ? undefined : madePiece;
}
