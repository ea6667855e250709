import { entriesOutsideBackups } from '../storage/data-entries.ts';

/** The profile of the app's own window, which may lie in the data folder. */
const browserEntries = [
  'blob_storage',
  'Cache',
  'Code Cache',
  'Cookies',
  'Cookies-journal',
  'Crashpad',
  'DawnGraphiteCache',
  'DawnWebGPUCache',
  'databases',
  'DevToolsActivePort',
  'Dictionaries',
  'DIPS',
  'DIPS-journal',
  'DIPS-wal',
  'GPUCache',
  'GPUPersistentCache',
  'GrShaderCache',
  'IndexedDB',
  'keyring-name',
  'Local State',
  'Local Storage',
  'lockfile',
  'Network',
  'Network Persistent State',
  'Partitions',
  'Preferences',
  'Service Worker',
  'Session Storage',
  'Shared Dictionary',
  'shared_proto_db',
  'ShaderCache',
  'SingletonCookie',
  'SingletonLock',
  'SingletonSocket',
  'TransportSecurity',
  'Trust Tokens',
  'VideoDecodeStats',
  'WebStorage',
];

// Some disks ignore case: there, another spelling in a hostile backup would name the same file.
const lowerCase = (names: readonly string[]) => new Set(names.map((name) => name.toLowerCase()));
const [browserNames, ownNames] = [lowerCase(browserEntries), lowerCase(entriesOutsideBackups)];

/** Whether no backup holds this entry of the data folder, so that no restore takes it from one either. */
export function isLeftOut(name: string): boolean {
  const isSetAside = /^(?:before-(?:restore|repair|joining)-|runtime\.key\.)/i.test(name);
  return ownNames.has(name.toLowerCase()) || isSetAside || isBrowserCacheName(name) || isPassing(name);
}

function isBrowserCacheName(name: string): boolean {
  return browserNames.has(name.toLowerCase()) || /^declarative_[\w-]+\.db(?:-journal|-wal|-shm)?$/i.test(name);
}

/** Half-written files, and the locks of a running browser, which would shut the restored profile. At any depth. */
export function isPassing(name: string): boolean {
  return /\.(?:tmp|part)$|^Singleton(?:Lock|Cookie|Socket)$/i.test(name);
}
