import { dirname } from 'node:path';
import { pathParts } from '../../../../machine/files/path-keys.ts';

const secretFolders = ['.ssh', '.gnupg', '.aws'];
const appDataFolders = ['appdata', 'application data'];
const bulkFolders = new Set([
  ...`node_modules bower_components vendor dist build out target coverage __pycache__ venv env site-packages bin obj
    cache caches tmp temp logs library snap $recycle.bin windows programdata`.split(/\s+/),
  ...appDataFolders,
  'local settings',
  'system volume information',
  'program files',
  'program files (x86)',
]);
const browserFiles = ['login data', 'cookies', 'cookies.sqlite', 'logins.json', 'key4.db', 'web data', 'local state'];
const secretFiles = [
  /^id_(?:rsa|dsa|ecdsa|ed25519)/,
  /\.(?:pem|key|pfx|p12|ppk|kdbx?|keychain|1pux|1pif|gpg|asc|jks|keystore|env)$/,
  /(?:^|[ ._-])(?:passwords?|passwort|passw(?:ö|oe|o)rter|credentials?|secrets?|logins?|tokens?|api[ _-]?keys?)(?:[ ._-][^.]*)?\.(?:json|csv|tsv|txt|ya?ml|toml|xml|ini|conf|cfg)$/,
  /(?:^|[ ._-])(?:bitwarden|lastpass|1password|keepass|dashlane|nordpass|enpass)(?:xc)?[ ._-]?[^.]*\.(?:json|csv|tsv|txt|xml)$/,
];
const generatedFile =
  /\.(?:log|lock|map|min\.js|min\.css)$|^(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml)$/;
const binaryEndings = String.raw`exe dll so dylib bin dat db sqlite\d? mdb iso img vhdx? zip 7z rar gz bz2 xz tar tgz jar war
  apk msi cab class o a lib pyc wasm onnx gguf safetensors pt ckpt png jpe?g gif webp bmp ico tiff? heic svgz psd ai mp3 mp4
  m4a m4v wav flac ogg opus aac avi mkv mov webm wmv ttf otf woff2? eot docx? xlsx? pptx? odt ods odp pages numbers`;
const binaryFile = new RegExp(`\\.(?:${binaryEndings.replace(/\s+/g, '|')})$`);

/** Why a walk leaves an entry out. */
export function skipReason(given: string, isFolder: boolean): string | undefined {
  const name = given.normalize('NFC').toLowerCase();
  if (isFolder) {
    if (secretFolders.includes(name)) return 'secrets';
    if (name.startsWith('.')) return name === '.git' ? 'version control' : 'hidden folder';
    return bulkFolders.has(name) ? 'dependencies, caches or app data' : undefined;
  }
  if (name.startsWith('.')) return name.startsWith('.env') ? 'secrets' : 'hidden file';
  if (secretFiles.some((pattern) => pattern.test(name))) return 'looks like secrets';
  if (generatedFile.test(name)) return 'generated';
  return binaryFile.test(name) ? 'binary' : undefined;
}

/** Why a folder is not walked although it was named. */
export function folderRefusal(path: string): string | undefined {
  if (dirname(path) === path) return 'a whole drive – name the folders that matter';
  const parts = pathParts(path.toLowerCase());
  if (parts.some((part) => secretFolders.includes(part))) return 'secrets';
  return parts.slice(-2).some((part) => appDataFolders.includes(part)) ? 'app data' : undefined;
}

export function isBrowserFile(name: string): boolean {
  return browserFiles.includes(name.toLowerCase());
}
