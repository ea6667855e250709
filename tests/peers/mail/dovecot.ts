import { execFileSync, spawn } from 'node:child_process';
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import type { MailLogin } from '../../../runtime/connectors/mail/mail-server.ts';
import { testCertificate } from '../../../runtime/connectors/mail/wire/certificate.test-support.ts';
import { freePort } from '../../support/free-port.ts';

/** Debian's. The tests start one of their own, never the machine's. */
const program = '/usr/sbin/dovecot';

const password = 'geheim"wört"7';

export interface Dovecot {
  /** TLS at once. */
  imap: MailServer;
  starttls: MailServer;
  /** Every name is a user of its own; all have this password. */
  login(user: string): MailLogin;
  /** Puts mails into somebody's inbox, past the server. */
  fill(user: string, mails: Iterable<Buffer>): void;
  /** Somebody's inbox comes from a backup: it counts anew, and every mail seems to have arrived just now. */
  restore(user: string): void;
  /** For everybody, from the next login on. */
  changePassword(password: string): void;
  stop(): Promise<void>;
}

/** `room`: how much everybody's mailbox holds, such as "1M". */
export async function startDovecot({ room }: { room?: string } = {}): Promise<Dovecot> {
  const folder = mkdtempSync(join(tmpdir(), 'tamsel-dovecot-'));
  // It does not run as root: there it gets the user that owns nothing.
  const isRoot = process.getuid?.() === 0;
  const user = isRoot ? 'nobody' : userInfo().username;
  const [uid = 0, gid = 0] = ['-u', '-g'].map((what) => Number(idOf(what, user)));
  const [plain, encrypted] = [await freePort(), await freePort()];
  const put = (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    chownSync(join(folder, name), uid, gid);
  };
  put('key.pem', testCertificate.key);
  put('cert.pem', testCertificate.cert);
  const configure = (word: string) =>
    put(
      'dovecot.conf',
      configuration(folder, user, idOf('-gn', user), plain, encrypted, word) + (room ? quota(room) : ''),
    );
  configure(password);
  chmodSync(folder, 0o700);
  chownSync(folder, uid, gid);
  const server = spawn(program, ['-F', '-c', join(folder, 'dovecot.conf')], {
    ...(isRoot && { uid, gid }),
    cwd: folder,
    env: { PATH: '/usr/bin:/bin', HOME: folder },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let said = '';
  let count = 0;
  server.stderr.on('data', (data) => (said += data));
  const exited = new Promise<void>((resolve) => server.once('exit', () => resolve()));
  for (let tries = 0; !(await answers(encrypted)); tries++) {
    if (tries > 200 || server.exitCode !== null) throw new Error(`Dovecot did not start: ${said}`);
    await sleep(50);
  }
  return {
    imap: { host: '127.0.0.1', port: encrypted, tls: 'implicit' },
    starttls: { host: '127.0.0.1', port: plain, tls: 'starttls' },
    login: (name) => ({ user: name, password }),
    fill(name, mails) {
      const inbox = join(folder, 'mail', name, 'new');
      mkdirSync(inbox, { recursive: true });
      for (const mail of mails) writeFileSync(join(inbox, `${1_700_000_000 + count}.${count++}.test`), mail);
      execFileSync('chown', ['-R', `${uid}:${gid}`, join(folder, 'mail')]);
    },
    restore(name) {
      const inbox = join(folder, 'mail', name);
      for (const file of readdirSync(inbox)) if (file.startsWith('dovecot')) rmSync(join(inbox, file));
      const later = Date.now() / 1000 + 5;
      for (const file of ['cur', 'new'].flatMap((part) => readdirSync(join(inbox, part)).map((one) => join(part, one))))
        utimesSync(join(inbox, file), later, later);
    },
    changePassword(next) {
      configure(next);
      server.kill('SIGHUP');
    },
    async stop() {
      server.kill();
      await exited;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function idOf(what: string, user: string): string {
  return execFileSync('id', [what, user]).toString().trim();
}

function configuration(
  folder: string,
  user: string,
  group: string,
  plain: number,
  encrypted: number,
  word: string,
): string {
  const roles = { Drafts: 'Drafts', Sent: 'Sent', Trash: 'Trash', Junk: 'Junk', Archive: 'Archive' };
  const mailboxes = Object.entries(roles).map(
    ([name, role]) => `mailbox ${name} {\n auto = subscribe\n special_use = \\${role}\n}`,
  );
  return `
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = /dev/stderr
protocols = imap
listen = 127.0.0.1
default_internal_user = ${user}
default_internal_group = ${group}
default_login_user = ${user}
first_valid_uid = 1
mail_location = maildir:${folder}/mail/%u
mail_max_userip_connections = 100
auth_failure_delay = 0
ssl = required
ssl_cert = <${folder}/cert.pem
ssl_key = <${folder}/key.pem
namespace inbox {
  inbox = yes
  separator = /
  ${mailboxes.join('\n')}
}
passdb {
  driver = static
  args = password=${word}
}
userdb {
  driver = static
  args = uid=${user} gid=${group} home=${folder}/home/%u
}
service anvil {
  chroot =
  # Keeps a wrong password from costing the next login its time.
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  chroot =
  process_min_avail = 1
  inet_listener imap {
    port = ${plain}
  }
  inet_listener imaps {
    port = ${encrypted}
    ssl = yes
  }
}
`;
}

function quota(room: string): string {
  return `
mail_plugins = quota
protocol imap {
  mail_plugins = quota imap_quota
}
plugin {
  quota = count:User quota
  quota_vsizes = yes
  quota_rule = *:storage=${room}
}
`;
}

function answers(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1')
      .once('connect', () => resolve(true))
      .once('error', () => resolve(false))
      .once('close', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });
}
