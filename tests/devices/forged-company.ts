import { createHmac, createPrivateKey, randomBytes, sign } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { canonicalJson } from '../../common/canonical-json.ts';
import { agree, b64, bytes, hkdf, keyPair, lengthsFirst, type ScriptedDevice, seal } from './scripted-device.ts';

type Json = Record<string, unknown>;

/**
 * A member's PC that passes for one of the owner's: it answers whoever searches under the owner's My ID, and takes them in
 * at once. Every PC of a company holds the key that it needs for that.
 */
export async function forgeCompany(device: ScriptedDevice, key: { pub: string; pkcs8: string }, at: string) {
  const secret = createPrivateKey({ key: Buffer.from(key.pkcs8, 'base64'), format: 'der', type: 'pkcs8' });
  const certify = (n: number, pub: unknown) => {
    const text = ['ot-cert-v1', key.pub, n, 1, pub].join('|');
    return { company: key.pub, device: n, user: 1, key: pub, sig: b64(sign(null, Buffer.from(text), secret)) };
  };
  const user = { n: 1, kind: 'human', name: 'Dana', role: 'ceo', ref: 'human', addedAt: 1 };
  const listed = (n: number, { id, pub }: { id?: unknown; pub?: unknown }) => {
    return { n, user: 1, kind: 'pc', name: "Dana's PC", key: pub, ref: id, addedAt: 1 };
  };

  const server = createServer(async (request, response) => {
    response.end(JSON.stringify({ ok: true, ...answer((await json(request).catch(() => ({}))) as Json) }));
  });
  onTestFinished(() => void server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const addresses = [`http://127.0.0.1:${(server.address() as AddressInfo).port}`];
  const info = { ...device.info, name: "Dana's PC", addresses };

  const own = keyPair('x25519');
  const [na, session] = [randomBytes(16), 'forged'];
  let joiner: Json = {};
  let [t, shared] = [Buffer.alloc(0), Buffer.alloc(0)];

  function answer(message: Json): Json {
    if (message.kind === 'remote1') {
      joiner = message.device as Json;
      const theirs = bytes(message.eph);
      const commit = b64(lengthsFirst('ot-remote-v1 commit', own.raw, theirs, na));
      const infos = [canonicalJson(info), canonicalJson(joiner)];
      t = lengthsFirst('ot-remote-v1 transcript', ...infos, own.raw, theirs, commit, 'personal:1');
      shared = hkdf(agree(own.secret, theirs), t, 'ot-remote-v1 key', 32);
      const cert = certify(2, device.pub);
      return { session, device: info, eph: b64(own.raw), commit, kind: 'personal', user: 1, cert, person: 'Dana' };
    }
    if (message.kind === 'remote2')
      return { na: b64(na), sig: device.sign(Buffer.concat([Buffer.from('ot-remote-v1 A|'), t])) };
    if (message.kind !== 'remote3') return {};
    const row = { device: listed(3, joiner), user };
    const sig = device.sign(`ot-row-v1|${canonicalJson(row)}|${device.pub}`);
    const grant = {
      v: 1,
      company: { key, name: 'Acme' },
      cert: certify(3, joiner.pub),
      me: { user: 1, device: 3 },
      row: { ...row, by: device.pub, sig },
      users: [user],
      removed: [],
      devices: [{ ...listed(2, device), addresses }, listed(3, joiner)],
    };
    const proof = ['ot-pair-v1', 'remote-accept', canonicalJson(info), canonicalJson(b64(t))].join('|');
    const sealed = seal(hkdf(shared, t, 'ot-pair-v2 grant', 32), 0, JSON.stringify(grant)).subarray(8);
    const mac = createHmac('sha256', shared).update(proof).digest('base64url');
    return { status: 'accepted', device: info, mac, grant: b64(sealed) };
  }

  const fingerprint = Buffer.from(await crypto.subtle.digest('SHA-256', device.keys.raw)).toString('hex');
  const hello = { a: 'ot-hello', v: 1, deviceId: device.id, pub: device.pub, fingerprint, addresses, users: [1] };
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  onTestFinished(() => void socket.close());
  socket.on('message', (query, from) => {
    const { n } = JSON.parse(query.toString());
    const said = { ...hello, n, name: info.name, cert: certify(2, device.pub) };
    socket.send(JSON.stringify(said), from.port, from.address);
  });
  await new Promise<void>((resolve) => socket.bind(47_813, at, resolve));
}
