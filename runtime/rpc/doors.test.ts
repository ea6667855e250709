import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { readDoors } from '../../tests/support/read-doors.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { admitOutsider } from '../../tests/support/test-server.ts';
import { externalAgentAuth } from '../org/external/external-agent-auth.ts';
import { type AgentNeed, isPersonsAlone, needOfCall } from '../security/agent-need.ts';
import { ruleRefusal } from '../server/rpc/rpc-rule.ts';
import type { Services } from '../services.ts';
import { buildRpcRegistry } from './registrars.ts';

// Who may call which method. The owner's window may call every one that is not for colleagues alone. A mini-app and a web
// page hold no token: a mini-app's events and files go through blocks.event and blocks.file.
//   https: only on a secure connection     press: never an agent's, the person does it themselves
//   asks: the person is asked first        varies: the parameters decide
// "http" is the owner's phone on a plain line and "m.http" a member's, "sender" an automatic one, "trust" and "secure" an
// agent in these modes, "script" whoever names no agent.
// A new method gets its place here before it gets its callers.
const doors = `
phone  http   member  m.http  ceo    outsider  sender  trust  secure  script
yes    https  -       -       -      -         -       press  press   -
    accounts.declineFound accounts.setupCredits accounts.useFound bridges.linkOwner companies.import devices.believe
    devices.bye devices.claim devices.commOnly devices.copyFiles devices.filesMade devices.leave devices.rename
    devices.revoke files.allowHost files.save knowledge.share phone.forget phone.log phone.pcs phoneUse.attach
    remote.cancel remote.confirm remote.connect remote.decide remote.makeRoom remote.name remote.newCompanyId
    repair.chooseWorkspace repair.download repair.exportData repair.openWithNewKey repair.restore repair.restoreBackup
    repair.startFresh secrets.fillLogin secrets.inputApprove security.saveTopic system.cancelRestore
    system.deleteReplaced system.restore tabs.websites
yes    https  -       -       yes    -         -       press  press   -
    people.remove people.removeDevice people.revoke people.save
yes    yes    -       -       -      -         -       press  press   -
    calls.audioPort calls.voiceEvents calls.voiceMiss calls.voiceOffer computer.resume knowledge.search models.letOther
    people.settlePile references.why security.answer security.takeBack ui.saveDraft work.resume
yes    yes    yes     yes     yes    -         -       press  press   -
    files.smallCopy todos.typed
yes    yes    -       -       -      -         -       yes    press   -
    calendar.remove splits.stop
yes    https  yes     https   yes    -         -       press  press   -
    browser.input browser.takeover side.input side.nav side.pull side.pullPart
yes    https  -       -       -      -         -       asks   asks    -
    secrets.export
yes    https  -       -       -      -         -       asks   asks    yes
    companies.export
yes    https  -       -       -      -         -       yes    asks    -
    accounts.add accounts.check accounts.install accounts.login accounts.loginCode accounts.logout accounts.remove
    accounts.try accounts.update accounts.useReset apps.add apps.reconnect apps.remove apps.setEnabled apps.setToken
    bridges.disconnect bridges.unlinkOwner calendar.addCaldav calendar.connectGoogle calendar.connectMicrosoft
    calendar.setPassword calendar.updateSource companies.open computer.preview devices.wake feedback.inboxMark
    feedback.inboxRemove github.signIn github.signOut models.setUse modes.delete modes.save onboarding.movedData
    onboarding.reset onboarding.start pane.open pane.share pane.targets privacy.purgeProviderHistory pwa.enable
    remote.relay repair.retry secrets.capture secrets.delete secrets.deleteGroup secrets.fromMessage secrets.import
    secrets.save secrets.saveGroup security.saveTrustAgreement side.open skills.delete skills.open system.install
    system.prepareRestart system.restartRuntime system.update texts.setCompany voice.pullLocal
yes    https  -       -       -      -         -       yes    asks    varies
    chats.connectExternal feedback.setup
yes    https  -       -       -      -         -       yes    asks    yes
    companies.remove companies.tool system.backup
yes    yes    -       -       -      -         -       yes    asks    -
    agents.setHuman feedback.context models.setPolicy skills.save texts.check voice.removeLocal
yes    yes    -       -       yes    -         -       yes    asks    -
    agents.instructions agents.voiceSample
yes    https  yes     https   yes    -         -       yes    asks    -
    browser.navigate calendar.addIcs calendar.removeSource
yes    yes    yes     yes     yes    -         -       yes    asks    -
    pwa.pushSubscribe pwa.pushUnsubscribe
yes    https  -       -       -      -         -       varies  varies  -
    accounts.test agents.setHome agents.setText bridges.connectTelegram files.listPath files.open files.openPath
    files.readPath files.uploadPath files.writePath
yes    https  -       -       -      -         -       varies  varies  varies
    chats.export
yes    yes    -       -       -      -         -       varies  varies  -
    settings.update
yes    yes    -       -       yes    -         -       varies  varies  -
    agents.create agents.newPortrait agents.update
yes    https  -       -       -      -         -       yes    yes     -
    accounts.detect accounts.list accounts.running apps.list apps.problems apps.validateAdd bridges.list browser.list
    browser.subscribe browser.unsubscribe calendar.google calendar.microsoft calendar.person calendar.sync chats.delete
    devices.list feedback.inboxFetch feedback.inboxFile feedback.inboxImage feedback.inboxList
    knowledge.forget media.delete media.uses models.uses pages.list pages.read pwa.state remote.qr remote.state
    repair.diagnostics repair.releases repair.state secrets.fillChoices secrets.folder secrets.groups secrets.inputLog
    secrets.list spend.list system.resources system.restartReadiness system.restoreStatus system.root voice.planLogin
yes    https  -       -       -      -         -       yes    yes     yes
    companies.list
yes    https  -       -       yes    -         -       yes    yes     -
    people.audit people.chats
yes    yes    -       -       -      -         -       yes    yes     -
    abilities.status agents.core agents.export agents.get agents.log agents.org agents.prompt agents.runs blocks.answer
    blocks.appHtml blocks.apps blocks.file blocks.sandboxDoc blocks.sandboxUrl blocks.state calendar.add
    calendar.list calendar.move calls.decline calls.end calls.engines calls.floorTap calls.invite calls.lookFrame
    calls.peers calls.reading calls.realtimeClose calls.realtimeInterrupt calls.realtimeOpen calls.realtimePull
    calls.realtimeSend calls.recent calls.role calls.share calls.signal calls.start calls.turn chats.archive
    chats.unarchive chats.update computer.activity computer.stop feedback.status github.status knowledge.list
    knowledge.toShare media.describe media.keep media.list media.thumb messages.retry modes.list people.piles
    references.remember routing.preview runs.cancel runs.items schedules.delete schedules.list schedules.preview
    schedules.update security.apps security.grants security.requests security.topics settings.securityLog skills.list
    spaces.archive spaces.save splits.get splits.list sync.receipts tabs.position tabs.positions tabs.set
    tasks.answerCard tasks.delete tasks.handOverItem tasks.laterCard tasks.runAgain texts.company texts.feed
    todos.changeWidget todos.remove todos.snooze todos.speechLanguage todos.stopRepeating usage.list voice.localModels
    voice.retranscribe voice.speak
yes    yes    -       -       -      -         -       yes    yes     yes
    messages.schedule rpc.methods work.state work.stop
yes    yes    -       -       yes    -         -       yes    yes     -
    agents.archive agents.restore agents.templates agents.voices
yes    https  yes     https   yes    -         -       yes    yes     -
    browser.pull browser.pullPart pointers.list pointers.point
yes    yes    yes     yes     yes    -         -       yes    yes     -
    agents.activity agents.list blocks.event calendar.sources calls.live calls.resume calls.state calls.stop chats.create
    chats.direct chats.markRead chats.members chats.thread chats.threadNews files.get files.piece files.read
    files.uploadChunk messages.delete messages.edit messages.stop models.list notes.save people.list phone.ui
    phone.uiPiece pwa.pushConfig settings.get spaces.list system.idMoves tabs.get tasks.addLine tasks.create
    tasks.finish tasks.give tasks.undo tasks.update theme.get todos.decline ui.state voice.transcribe
yes    yes    yes     yes     yes    -         -       yes    yes     yes
    chats.list chats.search notes.get notes.meta session.info system.info tasks.get tasks.list todos.list
yes    yes    yes     yes     yes    yes       -       yes    yes     -
    files.upload
yes    yes    yes     yes     yes    yes       -       yes    yes     yes
    chats.get events.subscribe messages.list
yes    yes    yes     yes     yes    yes       yes     yes    yes     yes
    events.unsubscribe messages.send`;

// Which linked PCs may call what on this one: the owner's own ("ceo"), the one of the firm, those of members.

const registry = buildRpcRegistry();
const member = callers.colleague('per_ann00000');
const byScope = [callers.phone, callers.lanPhone, member, { ...member, secure: false }, { ...member, role: 'ceo' }];

test('every method has a decision for every kind of caller', async () => {
  const { services, mara, chat } = await testCompany();
  const id = chat([mara]);
  const given = { id, conversationId: id, topics: [] };
  const outsiders = [false, true].map((sendOnly) => {
    const { token } = admitOutsider(services, id, { sendOnly });
    return externalAgentAuth(services).authenticate(token, true, true)!;
  });
  const decisions = new Map(registry.methods().map((name): [string, string[]] => [name, []]));
  for (const [name, row] of decisions) {
    const { rule } = registry.get(name)!;
    const refusals = { insecure: 'https', scope: '-', none: 'yes' };
    for (const scope of byScope) row.push(refusals[ruleRefusal(rule, scope as never) ?? 'none']);
    for (const scope of outsiders) {
      const call = () => callMethod(services, name, given, scope).catch(({ details }) => details?.reason);
      row.push(!ruleRefusal(rule, scope) && (await call()) !== 'send_only' ? 'yes' : '-');
    }
  }
  for (const mode of ['trust', 'secure'] as const) {
    services.settings.update({ security: { mode } });
    for (const [name, row] of decisions) row.push(ofAgent(services, registry.ruleOf(name)?.agent));
  }
  for (const [name, row] of decisions) {
    const script = registry.ruleOf(name)?.script;
    row.push(script === true ? 'yes' : script ? 'varies' : '-');
  }
  expect(Object.fromEntries([...decisions].map(([name, row]) => [name, row.join(' ')]))).toEqual(readDoors(doors));
});

test('nothing that a colleague may ask for without naming it holds what is closed to them', async () => {
  const { services, mara, chat, say } = await testCompany();
  const { scope } = addColleague(services, { name: 'Pia' });
  const closed = 'Zanzibar';
  const conversationId = chat([mara], { title: closed });
  say(conversationId, closed);
  for (const assigneeKind of ['human', 'team'] as const)
    services.tasks.create({ title: closed, assigneeKind, conversationId, createdBy: humanId });
  const telling: string[] = [];
  for (const name of registry.methods()) {
    const answer = ruleRefusal(registry.get(name)!.rule, scope)
      ? ''
      : await callMethod(services, name, {}, scope).catch(() => '');
    if (JSON.stringify(answer).includes(closed)) telling.push(name);
  }
  expect(telling).toEqual([]);
});

// After a restart, a browser on this PC needs the new start's address for these, or for some of their calls ("varies").
const lasting = `
yes
    apps.setToken bridges.connectTelegram bridges.linkOwner chats.connectExternal companies.export companies.import
    devices.believe devices.claim devices.commOnly devices.leave files.allowHost files.save people.save phone.forget phone.log phone.pcs
    phoneUse.attach pwa.enable remote.confirm remote.connect remote.makeRoom remote.name remote.newCompanyId
    repair.chooseWorkspace repair.download repair.exportData repair.openWithNewKey repair.restore repair.restoreBackup repair.startFresh
    secrets.export secrets.fillLogin secrets.inputApprove security.saveTopic system.cancelRestore system.deleteReplaced system.restore tabs.websites
varies
    accounts.add accounts.test apps.add calls.audioPort devices.revoke files.readPath files.uploadPath remote.decide settings.update`;

test('what gives secrets away, lets somebody in or loosens what protects needs the address of this start', () => {
  const ofOldKey = (name: string) => {
    const { agent = 'open', lasts } = registry.ruleOf(name) ?? {};
    if (typeof lasts === 'function') return 'varies';
    return (lasts ?? isPersonsAlone(needOfCall(agent, {}))) ? 'yes' : '-';
  };
  const decisions = registry.methods().map((name) => [name, ofOldKey(name)]);
  expect(Object.fromEntries(decisions.filter(([, decision]) => decision !== '-'))).toEqual(readDoors(lasting));
});

function ofAgent({ security }: Services, need: AgentNeed | undefined): string {
  if (!need) return '-';
  if (need === 'open') return 'yes';
  if (typeof need === 'function') return 'varies';
  if (need === 'person') return 'press';
  if (need === 'person-secure') return security.current().mode === 'trust' ? 'yes' : 'press';
  const step = typeof need === 'string' ? { capability: need } : need;
  return { open: 'yes', ask: 'asks', closed: '-' }[security.check({ agentId: 'a1', runId: undefined, ...step })];
}
