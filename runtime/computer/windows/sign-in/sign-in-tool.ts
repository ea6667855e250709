import { OstrelError } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';
import { signInText } from './sign-in-status.ts';

export const signInAfterRestartTool = defineTool({
  name: 'computer.sign_in_after_restart',
  description:
    'Lets this Windows PC sign in by itself after a restart, so Tamsel and its agents keep working without anyone typing the password: the desktop broker types the stored Windows password at the sign-in screen (never Windows autologon). Optional for the person. Without arguments it tells whether it is on.',
  direct: ['computer'],
  fields: {
    secret: is
      .text(140)
      .maybe()
      .about(
        "The catalog secret holding the Windows password of this PC's user, e.g. secret://<id>. Windows checks it before it is kept; the broker keeps its own copy, bound to this PC.",
      ),
    off: is.boolean.maybe().about('true: turn it off; the broker forgets the password.'),
    lockAfter: is.boolean.maybe().about('Lock the screen right after such a sign-in, once Tamsel runs (default true).'),
  },
  category: 'write_system',
  does: 'changes',
  shows: 'inside',
  requires: 'device',
  needs: {
    gate: 'computer',
    // The handle may stand there without its "secret://".
    more: ({ secret }) => (secret ? [{ capability: 'accounts', eachTime: true }] : []),
    byOt: [],
  },
  worksWhen: {
    here: ({ computer }) => computer.signIn !== undefined,
    why: () => 'Signing in after a restart works on a Windows PC with Tamsel installed.',
  },
  refusedNow: inOwnTurn(({ services }, { secret }) =>
    secret && !services.secrets.find(secretIdIn(secret)) ? 'There is no such secret: secret://<id>.' : undefined,
  ),
  describe({ secret, off, lockAfter }) {
    if (off) return reversibleEffect('Turn off the sign-in after a restart');
    if (secret) return reversibleEffect('Turn on the sign-in after a restart with a stored Windows password');
    if (lockAfter === undefined) return reversibleEffect('Read the sign-in after a restart');
    return reversibleEffect(`${lockAfter ? 'Lock' : 'Do not lock'} the screen after the sign-in after a restart`);
  },
  async run({ secret, off, lockAfter }, { services, yes }) {
    const { signIn } = services.computer;
    if (!signIn) throw new OstrelError('unavailable', 'Signing in after a restart works on a Windows PC only.');
    if (off) {
      const status = await signIn.disable();
      if (!status) return 'Sign-in after a restart is off (the desktop broker is not installed here).';
      return signInText(status, signIn.config());
    }
    if (secret !== undefined) {
      try {
        return signInText(await signIn.enable(secretIdIn(secret), yes, lockAfter), signIn.config());
      } catch (error) {
        if (!(error instanceof OstrelError && error.details?.code === 'wrong_password')) throw error;
        return "Windows does not accept that password for this PC's user – nothing was stored. The secret may hold an old password or another account's.";
      }
    }
    const status = lockAfter === undefined ? await signIn.status() : await signIn.setLockAfter(lockAfter);
    return signInText(status, signIn.config());
  },
});

function secretIdIn(text: string): string {
  return /^(?:secret:\/\/)?([\w-]{1,128})$/.exec(text.trim())?.[1] ?? '';
}
