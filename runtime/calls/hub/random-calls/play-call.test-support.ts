import { builtInResumeWords, builtInStopWords } from '../../../../common/calls/call-constants.ts';
import type { CallRecord, CallVoice } from '../../../../common/records/call.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { Switchboard } from '../../floor/switchboard/switchboard.ts';
import { CallHub } from '../call-hub.ts';
import type { LiveCall } from '../live-call.ts';
import { mainVoice } from '../live-call.ts';
import { CallRules, type Post } from './call-rules.test-support.ts';
import { type Agent, agents, type Mood, type SpokenStep, type Step } from './random-script.test-support.ts';
import { ScriptedVoice } from './scripted-voice.test-support.ts';

export interface CallKind {
  voice: 'free' | 'realtime';
  floor: boolean;
}

const callId = 'call';
const calm: Mood = {
  gate: { ms: 300, fails: false, live: true, bids: [] },
  turn: { ms: 1000, fails: false },
  wordsMs: 300,
  replyMs: 700,
  answerMs: 1500,
};

/** Plays a script with the real hub, floor and switchboard, and gives the rules that were broken. */
export async function playCall(steps: readonly Step[], kind: CallKind, trace?: (line: string) => void) {
  const call = new PlayedCall(kind, trace);
  for (const step of steps) await call.play(step);
  return call.end();
}

export class PlayedCall {
  readonly clock = new ManualClock(0);
  readonly timers = new ManualTimers(this.clock);
  readonly log = memoryLog();
  readonly hub: CallHub;
  readonly call: LiveCall;
  readonly rules: CallRules;
  mood = calm;
  /** The agents' own work; more words for a running turn are part of its answer. */
  readonly turns = new Map<string, unknown>();
  /** What the page still has to read out with the free voice. */
  reading: Post[] = [];
  reply: unknown;
  /** For whom the free voice has still to answer. */
  readonly owed = new Set<string>();

  constructor(
    readonly kind: CallKind,
    readonly trace: (line: string) => void = () => {},
  ) {
    const { clock, timers } = this;
    let record: CallRecord = {
      id: callId,
      participant: 'device:pc',
      name: 'This PC',
      startedAt: 0,
      lines: [],
      present: ['ann'],
    };
    this.hub = new CallHub({
      log: {
        running: () => [{ callId, conversationId: 'chat' }],
        record: () => record,
        onStart: () => () => {},
        onEnd: () => () => {},
        write: (_, change) => (record = change(record)),
      },
      team: {
        agentsOf: () => agents.map((id) => ({ id, name: id })),
        nameOf: (id) => id,
        isOpenTo: () => true,
        person: () => ({ name: 'Pat' }),
      },
      clock,
      timers,
      publish: () => {},
      answers: () => [],
      isFloorOn: () => kind.floor,
      isHeld: () => false,
      openVoice: (_, agentId) => void timers.set(() => this.openOwnVoice(agentId), 900),
      commandWords: () => ({ stop: builtInStopWords, resume: builtInResumeWords }),
      warn: (message, id, error) => this.log.warn(message, { id, error }),
    });
    this.call = this.hub.need(callId);
    this.rules = new CallRules(clock, this.call, (line) => this.say(line));
    Object.assign(this.hub.parts, {
      addressed: (_: LiveCall, ids: string[]) => this.work(ids),
      stop: () => this.stopWork(),
    });
    new Switchboard(this.hub, {
      clock,
      timers,
      log: this.log,
      mayJoin: () => true,
      ask: () => {
        const { ms, fails, live, bids } = this.mood.gate;
        const answer = { live, bids: bids.map((agentId) => ({ agentId, about: 'something' })) };
        return new Promise((resolve, reject) => {
          timers.set(() => (fails ? reject(new Error('no model')) : resolve(answer)), ms);
        });
      },
    });
    this.openVoice(mainVoice);
    this.watch();
  }

  async play(step: Step): Promise<void> {
    await this.timers.pass(step.waitMs);
    this.say(`- ${JSON.stringify(step)}`);
    if ('ms' in step) await this.speak(step);
    else if (step.kind === 'role') {
      const { agent, role } = step;
      if (role !== 'in') this.rules.excuse(agent);
      this.hub.setRole(this.call, { agentId: agent, role, by: 'person' });
    } else if (step.kind === 'voiceFails') {
      this.call.voices.get(mainVoice)?.close();
      this.timers.set(() => this.openVoice(mainVoice), 800);
    } else {
      this.hub.silence(this.call);
      this.stopWork();
    }
  }

  async end(): Promise<string[]> {
    await this.timers.pass(70_000);
    this.rules.atEnd();
    for (const problem of this.log.problems()) this.rules.broken(`logged: ${problem}`);
    return [...this.rules.faults];
  }

  async speak(step: SpokenStep): Promise<void> {
    const main = () => this.call.voices.get(mainVoice) as ScriptedVoice | undefined;
    if (this.kind.voice === 'realtime') this.timers.clear(this.reply);
    this.rules.personSpeaks = true;
    if (step.kind === 'says') this.rules.isStopped = false;
    main()?.events.speechStarted();
    main()?.overheard();
    this.rules.silentAfter(this.timers);
    if (step.kind === 'stops') {
      await this.timers.pass(300);
      main()?.events.heardPartial('Stop!');
    }
    await this.timers.pass(step.ms);
    this.rules.personSpeaks = false;
    main()?.events.speechStopped();
    if (step.kind === 'coughs') {
      this.timers.set(() => this.read(), 100);
      return;
    }
    const mood = step.kind === 'says' ? step.mood : { ...calm, answerMs: 700 };
    const text = step.kind === 'says' ? sentenceTo(step.to) : 'Stop!';
    this.timers.set(() => {
      this.mood = mood;
      if (step.kind === 'says' && !this.rules.isStopped) this.rules.ask(step.to === 'everyone' ? agents : step.to);
      main()?.events.heard(text);
      this.read();
      if (step.kind === 'says' && this.kind.voice === 'free' && !this.rules.isStopped)
        this.answerFreely(step.to, mood.replyMs);
    }, mood.wordsMs);
    if (main()?.isQuiet || (step.kind === 'says' && this.kind.voice === 'free')) return;
    this.reply = this.timers.set(() => {
      const voice = main();
      const isHeard = !voice || voice.reply(mood.answerMs);
      // The free voice answers with a line that the page reads after others.
      if (!isHeard && this.kind.voice === 'realtime' && mood.replyMs < 2000)
        this.rules.broken('the person gets no reply');
    }, mood.replyMs);
  }

  /** The free voice answers all that was said since its last answer, with a line for each agent that is asked. */
  answerFreely(to: readonly Agent[] | 'everyone', replyMs: number): void {
    const isQuiet = this.call.state.voice?.mode === 'quiet';
    const anybody = isQuiet ? [] : [this.call.speaker()];
    for (const id of to === 'everyone' ? agents : to.length > 0 ? to : anybody) this.owed.add(id);
    this.timers.clear(this.reply);
    this.reply = this.timers.set(() => {
      for (const id of this.owed) {
        if (this.call.agent(id)?.role === 'listening')
          this.hub.setRole(this.call, { agentId: id, role: 'in', by: 'gate' });
        this.post(id);
      }
      this.owed.clear();
    }, replyMs);
  }

  /** Wakes the agents; each answers with one line in the chat. */
  work(ids: string[]): void {
    for (const id of ids) {
      if (this.turns.has(id) || this.call.agent(id)?.role !== 'in') continue;
      const { ms, fails } = this.mood.turn;
      const finish = () => {
        this.turns.delete(id);
        if (fails) this.rules.excuse(id as Agent);
        else this.post(id);
      };
      this.turns.set(id, this.timers.set(finish, ms));
    }
  }

  stopWork(): void {
    this.say('stopped');
    for (const timer of this.turns.values()) this.timers.clear(timer);
    this.turns.clear();
    this.timers.clear(this.reply);
    this.owed.clear();
    this.reading = [];
    this.rules.stop();
  }

  post(id: string): void {
    const post = this.rules.post(id);
    if (this.kind.voice === 'realtime') this.hub.agentWrote(this.call, id, post.text);
    else if (this.call.agent(id)?.role === 'in') {
      this.reading.push(post);
      this.read();
    }
  }

  /** The page reads one line after the other, and none while the person speaks. */
  read(): void {
    const voice = this.call.voices.get(mainVoice) as ScriptedVoice | undefined;
    this.reading = this.reading.filter((post) => !post.isOver);
    const [post] = this.reading;
    if (!voice || voice.answer || !post || this.rules.personSpeaks || this.kind.voice === 'realtime') return;
    voice.read(post.text, post.by);
  }

  openOwnVoice(agentId: string): void {
    if (this.call.agent(agentId)?.role === 'in' && !this.call.voices.has(agentId)) this.openVoice(agentId);
  }

  openVoice(key: string): void {
    if (this.call.voices.has(key)) return;
    const transport = this.kind.voice === 'free' ? 'device-speech' : 'socket';
    const voice = new ScriptedVoice(key, transport, {
      timers: this.timers,
      began: (speaking, { lines, isReply }) => {
        this.rules.began(speaking.key, lines, isReply);
      },
      ended: (speaking, { lines }, isWhole) => {
        this.rules.ended(speaking.key, lines, isWhole);
        this.timers.set(() => this.read(), 50);
      },
    });
    const shown: CallVoice = {
      engine: 'talker',
      model: 'scripted',
      transport,
      paid: 'free',
      mode: 'live',
      wordsSpoken: 0,
    };
    voice.events = this.hub.attachVoice(this.call, voice, this.call.state.voice ?? shown, 'person-mic', key);
    this.say(`voice opened: ${key || 'main'}`);
    // It comes into the middle of a sentence.
    if (this.rules.personSpeaks && !key) voice.events.speechStarted();
    this.timers.set(() => this.read(), 50);
  }

  watch(): void {
    this.rules.look();
    this.timers.set(() => this.watch(), 500);
  }

  say(line: string): void {
    this.trace(`${(this.clock.now() / 1000).toFixed(2).padStart(7)} ${line}`);
  }
}

function sentenceTo(to: readonly Agent[] | 'everyone'): string {
  if (to === 'everyone') return 'Hi everyone, how far did you get?';
  return `${to.map((id) => `${id}, `).join('')}how far is the offer?`;
}
