import { extraUsagePossible } from '../../../../../common/models/accounts/billing-class.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { usageList } from '../../../data/models.ts';
import { session } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { askToRemove, shareWithAllPcs, signOutAccount } from '../accounts/account-actions.ts';
import { percentLeft, quotaLines } from '../accounts/limit-readings.ts';
import { canLinkConsole, isChatGptPlanLogin, isWatchedPlan } from '../accounts/plans.ts';
import { WindowMeter } from '../accounts/window-meter.tsx';
import type { AccountControls } from './account-controls.ts';
import { AccountSwitch, SwitchLine } from './account-switch.tsx';
import { PlanCreditsKeyBox } from './plan-credits-key-box.tsx';

const liveVoiceText = 'Live voice with my ChatGPT plan';

/** What stands under the row of a coding CLI's login. */
export function LoginDetails({ now, ...controls }: AccountControls & { now: number }) {
  const { account, disabled, run } = controls;
  const signedInPlan = isWatchedPlan(account) && account.state !== 'needs_login';
  return (
    <>
      {signedInPlan && <AccountLimits account={account} now={now} />}
      {signedInPlan && extraUsagePossible(account).possible && (
        <AccountSwitch
          {...controls}
          setting="extraUsage"
          text={`When the plan runs out: continue with ${account.provider === 'codex' ? 'ChatGPT credits' : 'paid extra usage'}`}
          hint={account.extraUsage && 'The provider bills what goes past the limit'}
        />
      )}
      {signedInPlan && canLinkConsole(account) && <PlanCreditsKeyBox {...controls} />}
      {runtimeOffers('devices.') && (
        <SwitchLine
          text="On all PCs of this company"
          hint={
            account.thisPcOnly
              ? pcText('Only this PC uses it')
              : 'The account and its sign-in go to every PC of this company'
          }
          checked={!account.thisPcOnly}
          disabled={disabled}
          onChange={(shared) => run(() => shareWithAllPcs(account, shared))}
        />
      )}
      {isChatGptPlanLogin(account) && runtimeOffers('calls.') && (
        <AccountSwitch
          {...controls}
          setting="planVoice"
          text={liveVoiceText}
          label={`${liveVoiceText}: ${account.label}`}
          hint="Calls use your ChatGPT plan's voice limit. Unofficial – OpenAI does not offer this; it may stop working any day."
        />
      )}
      <div class="line wrap foot">
        {signedInPlan && (
          <Button variant="ghost" disabled={disabled} onClick={() => run(() => signOutAccount(account))}>
            Sign out
          </Button>
        )}
        <Button variant="ghost" disabled={disabled} onClick={() => run(() => askToRemove(account))}>
          Remove from this company
        </Button>
      </div>
    </>
  );
}

function AccountLimits({ account: { id, limits }, now }: { account: Account; now: number }) {
  const windows = limits?.windows.filter((window) => percentLeft(window, now) !== undefined) ?? [];
  if (windows.length === 0) return <small>Limits show once they have been read.</small>;
  const stale = usageList.value.find(({ accountId }) => accountId === id)?.limits?.stale;
  const tooltip = [...(stale ? ['Last reading may be outdated'] : []), ...quotaLines(limits, now)];
  return (
    <div class="limits" title={tooltip.join('\n')}>
      {windows.map((window) => (
        <WindowMeter key={window.name} window={window} now={now} />
      ))}
    </div>
  );
}

/** Whether this runtime has a family of methods at all: a switch for other PCs or calls means nothing without them. */
function runtimeOffers(family: string): boolean {
  return session.value?.allowedMethods.some((method) => method.startsWith(family)) ?? false;
}
