import { execFileSync, spawn } from 'node:child_process';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import { freePort } from '../../support/free-port.ts';

/** A web app of Debian's, on a server of its own. */
export interface Site {
  url: string;
  stop(): Promise<void>;
}

export const wikiLogin = { user: 'Admin', password: 'long-test-pass' };

/** Roundcube, for people of this mail server. */
export function startWebmail(imap: MailServer, smtp: MailServer): Promise<Site> {
  return serve('/var/lib/roundcube', (folder) => {
    const database = join(folder, 'mail.db');
    const tables = '/usr/share/roundcube/SQL/sqlite.initial.sql';
    php(folder, ['-r', `(new PDO("sqlite:$argv[1]"))->exec(file_get_contents("${tables}"));`, database]);
    for (const name of ['defaults.inc.php', 'mimetypes.php']) cpSync(`/etc/roundcube/${name}`, join(folder, name));
    writeFileSync(
      join(folder, 'config.inc.php'),
      `<?php
$trusting = ['ssl' => ['verify_peer' => false, 'verify_peer_name' => false]];
$config = [
  'db_dsnw' => 'sqlite:///${database}?mode=0600',
  'imap_host' => 'ssl://127.0.0.1:${imap.port}', 'imap_conn_options' => $trusting,
  'smtp_host' => 'ssl://127.0.0.1:${smtp.port}', 'smtp_conn_options' => $trusting,
  'mail_domain' => 'shop.test', 'des_key' => '0123456789abcdef01234567', 'plugins' => [],
  'temp_dir' => '${folder}', 'log_dir' => '${folder}', 'session_storage' => 'db',
];`,
    );
    return { ROUNDCUBE_CONFIG_DIR: folder };
  });
}

/** MediaWiki with its editor, whose dialog greets everybody who edits for the first time. */
export function startWiki(): Promise<Site> {
  const root = '/usr/share/mediawiki';
  return serve(root, (folder, url) => {
    const env = { MW_CONFIG_FILE: join(folder, 'LocalSettings.php') };
    const place = ['--confpath', folder, '--dbtype', 'sqlite', '--dbpath', join(folder, 'db')];
    const looks = ['--server', url, '--scriptpath', '', '--skins', 'Vector', '--extensions', 'VisualEditor,WikiEditor'];
    const { user, password } = wikiLogin;
    php(folder, [`${root}/maintenance/install.php`, ...place, ...looks, '--pass', password, 'Handbook', user], env);
    return env;
  });
}

async function serve(root: string, setUp: (folder: string, url: string) => Record<string, string>): Promise<Site> {
  const folder = mkdtempSync(join(tmpdir(), 'tamsel-site-'));
  const host = `127.0.0.1:${await freePort()}`;
  const url = `http://${host}`;
  const env = { ...environment(folder), ...setUp(folder, url), PHP_CLI_SERVER_WORKERS: '4' };
  // Its workers would outlive it, so all end as one group.
  const server = spawn('/usr/bin/php', ['-S', host, '-t', root], { cwd: folder, env, stdio: 'ignore', detached: true });
  const exited = new Promise<void>((resolve) => server.once('exit', () => resolve()));
  const stop = async () => {
    if (server.pid && server.exitCode === null) process.kill(-server.pid, 'SIGKILL');
    await exited;
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  for (let tries = 0; !(await fetch(url).catch(() => undefined))?.ok; tries++) {
    if (tries < 200 && server.exitCode === null) await sleep(50);
    else await stop().then(() => Promise.reject(new Error(`No site came up for ${root}.`)));
  }
  return { url, stop };
}

function php(folder: string, args: string[], env = {}): void {
  execFileSync('/usr/bin/php', args, { cwd: folder, env: { ...environment(folder), ...env }, stdio: 'pipe' });
}

function environment(folder: string): Record<string, string> {
  return { PATH: '/usr/bin:/bin', HOME: folder, TMPDIR: folder };
}
