// `npm run package-deb -- --feed https://…`: a .deb that brings its own Node.js, and the feed by which an installed app
// finds it. Both go into `packages/`. It needs dpkg-deb and a C++ compiler.
import { chmodSync, cpSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { appVersion } from '../common/version.ts';
import { feedFile } from '../desktop/updates/feed/release-feed.ts';
import { type ReleaseInfo, releaseInfoFile } from '../desktop/updates/release-info.ts';
import { buildAll } from './build-all.ts';
import { distDir, projectDir } from './folders.ts';
import { buildBinding, checksum, copyModules, fetchNode, run } from './package-parts.ts';
import { writeCompileCaches } from './write-compile-caches.ts';

const debName = 'tamsel-linux-x64.deb';

const { values } = parseArgs({
  options: {
    feed: { type: 'string' },
    out: { type: 'string', default: 'packages' },
    /** Takes `dist/` as it is, and packs it fast rather than small. */
    quick: { type: 'boolean', default: false },
  },
});
const out = resolve(projectDir, values.out);
const work = mkdtempSync(join(tmpdir(), 'tamsel-deb-'));
try {
  await packageDeb(work);
} finally {
  rmSync(work, { recursive: true, force: true });
}

async function packageDeb(work: string): Promise<void> {
  const root = join(work, 'root');
  const app = join(root, 'opt/tamsel');
  // A name of its own in lists of processes.
  const program = join(app, 'tamsel');
  mkdirSync(app, { recursive: true });
  console.log('Building Tamsel with a Node.js of its own. This takes a few minutes …');
  cpSync(join(projectDir, 'package.json'), join(app, 'package.json'));
  const [nodeDir] = await Promise.all([fetchNode(work), copyModules(app), copyBuild(app)]);
  cpSync(join(nodeDir, 'bin/node'), program);
  await Promise.all([run('strip', program), buildBinding(app, nodeDir)]);
  // Those of the build are for the Node.js that built it.
  await writeCompileCaches(program, join(app, 'dist/runtime'));
  await addSystemFiles(root);
  mkdirSync(out, { recursive: true });
  const deb = join(out, debName);
  console.log('Packing it …');
  await run('chmod', '-R', 'u=rwX,go=rX', root);
  await run('dpkg-deb', '--root-owner-group', ...(values.quick ? ['-Zgzip', '-z1'] : ['-Zxz']), '--build', root, deb);
  await writeFeed(deb);
  console.log(`The package is ${deb}\nsudo apt install ${deb}   installs it`);
}

async function copyBuild(app: string): Promise<void> {
  if (!values.quick) await buildAll();
  const dist = join(app, 'dist');
  await cp(distDir, dist, { recursive: true, filter: (path) => !path.endsWith('.map') });
  const info: ReleaseInfo = { kind: 'deb', feed: values.feed };
  writeFileSync(join(dist, releaseInfoFile), JSON.stringify(info));
}

async function addSystemFiles(root: string): Promise<void> {
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  write('usr/bin/tamsel', '#!/bin/sh\nexec /opt/tamsel/tamsel /opt/tamsel/dist/desktop/desktop.js "$@"\n');
  chmodSync(join(root, 'usr/bin/tamsel'), 0o755);
  write(
    'usr/share/applications/tamsel.desktop',
    `[Desktop Entry]
Type=Application
Name=Tamsel
Comment=A small company of AI agents on your own computer
Exec=tamsel
Icon=tamsel
Terminal=false
Categories=Office;
StartupWMClass=tamsel
`,
  );
  const icon = join(root, 'usr/share/icons/hicolor/512x512/apps/tamsel.png');
  cpSync(join(distDir, 'ui/icon.png'), icon);
  const [size] = (await run('du', '-sk', root)).split('\t');
  // A browser is only recommended: where the archive has none, the package could not be installed. The app asks for one.
  write(
    'DEBIAN/control',
    `Package: tamsel
Version: ${appVersion}
Architecture: amd64
Maintainer: Tamsel <tamsel@example.invalid>
Installed-Size: ${size}
Depends: libc6 (>= 2.28), libatomic1, libstdc++6, procps
Recommends: chromium | google-chrome-stable | microsoft-edge-stable, pkexec | policykit-1, xdg-utils, gnome-keyring | kwalletmanager, zenity, libglib2.0-bin, at-spi2-core
Section: misc
Priority: optional
Description: A small company of AI agents on your own computer
`,
  );
}

async function writeFeed(deb: string): Promise<void> {
  const file = { url: debName, sha512: await checksum(deb), size: statSync(deb).size };
  writeFileSync(join(out, feedFile('linux')), `${JSON.stringify({ version: appVersion, files: [file] }, null, 2)}\n`);
}
