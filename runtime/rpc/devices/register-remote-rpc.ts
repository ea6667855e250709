import { remoteMethods } from '../../../common/methods/remote.ts';
import { registrar } from '../registrar.ts';
import { decide, pairCodes } from './remote.ts';

/** Else an agent could open the pairing page and let itself in. */
const byPerson = { agent: 'person', secure: true } as const;

export const registerRemoteRpc = registrar(remoteMethods, {
  'remote.state': { agent: 'open', secure: true, run: (_, { extras }) => extras.network.pairing.state() },
  'remote.connect': {
    ...byPerson,
    run: ({ code, name }, { extras }) => extras.network.pairing.joiner.connect(code, { name }),
  },
  'remote.name': {
    ...byPerson,
    async run({ name }, { extras }) {
      await extras.network.pairing.joiner.rename(name);
      return { ok: true };
    },
  },
  'remote.confirm': { ...byPerson, run: (_, { extras }) => extras.network.pairing.joiner.confirm() },
  'remote.cancel': {
    ...byPerson,
    run(_, { extras }) {
      extras.network.pairing.joiner.cancel();
      return { ok: true };
    },
  },
  'remote.decide': { ...byPerson, run: decide },
  'remote.qr': { agent: 'open', secure: true, run: pairCodes },
  'remote.relay': { agent: 'setup', secure: true, run: (_, { extras }) => extras.network.meeting.state() },
  'remote.newCompanyId': {
    ...byPerson,
    run: async (_, { extras }) => ({ companyId: await extras.network.island.newCompanyId() }),
  },
});
