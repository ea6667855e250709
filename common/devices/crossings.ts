/**
 * Whose device it is, seen from the PC that sends. A partner is another CEO; on a phone, one is a colleague like all
 * others. A further device is that of a member beside the PC on which they joined, and to the company goes what lies there.
 */
export type Receiver =
  'ownPc' | 'ownPhone' | 'partnersPc' | 'colleaguesPc' | 'colleaguesPhone' | 'furtherPc' | 'furtherPhone' | 'company';

interface Crossing {
  /** Who gets all of it. */
  all?: readonly Receiver[];
  /** Who gets what their person may read of it. */
  some?: readonly Receiver[];
  /** Who gets it only where somebody ticked that. */
  ticked?: readonly Receiver[];
  /** What the owner calls it, where a whole company goes. Without a name it goes along with what has one. */
  yours?: string;
  /** What the owner calls a colleague's part. */
  theirs?: string;
  /** What a member is told that the company gets from their PC. */
  fromMembers?: string;
}

const companysPcs = ['ownPc', 'partnersPc'] as const;
const ownPcs = ['ownPc', 'furtherPc'] as const;
const leadersPcs = [...ownPcs, 'partnersPc'] as const;
const leaders = [...leadersPcs, 'ownPhone', 'furtherPhone'] as const;
const colleagues = ['colleaguesPc', 'colleaguesPhone'] as const;
/** Such a PC gives back the sign-ins that it renewed. */
const plansTo = ['colleaguesPc', 'company'] as const;
const bothWays = [...colleagues, 'company'] as const;

/**
 * All that a PC sends on by itself, and to whom: the kinds of shared records by their names, and what is answered when
 * another device asks (`busyTimes`, `notes`). The gates that send go by this list and the page's sentences are made of it, so that nobody is
 * told anything but what happens. The order is that of the sentences.
 */
export const crossings = {
  secrets: { all: companysPcs, yours: 'passwords' },
  busyTimes: {
    all: leadersPcs,
    some: bothWays,
    yours: 'appointments',
    theirs: 'your busy times',
    fromMembers: 'your busy times',
  },
  messages: {
    all: leaders,
    some: bothWays,
    yours: 'private chats',
    theirs: 'their chats',
    fromMembers: 'what you write to anybody there',
  },
  notes: { some: colleagues, theirs: 'earlier notes' },
  tasks: { all: leaders, some: bothWays, yours: 'to-dos', theirs: 'their to-dos' },
  files: { all: leaders, yours: 'files' },
  agents: { all: leaders, some: colleagues, theirs: 'the agents you allow' },
  logins: { all: leadersPcs, ticked: plansTo, yours: 'sign-ins of AI plans', theirs: 'sign-ins of AI plans' },
  settings: { all: companysPcs, yours: 'settings' },

  users: { all: [...leaders, ...colleagues] },
  devices: { all: [...leaders, ...colleagues] },
  people: { all: [...companysPcs, 'ownPhone'] },
  spaces: { all: leaders },
  conversations: { all: leaders, some: bothWays },
  schedules: { all: leaders },
  accounts: { all: leaders, ticked: ['colleaguesPc'] },
  readings: { all: leadersPcs, ticked: plansTo },
  chat_notes: { all: leaders },
  knowledge: { all: leadersPcs },
  calendar_events: { all: ownPcs },
  reads: { all: [...ownPcs, 'ownPhone', 'furtherPhone'] },
  blocks: { all: leadersPcs },
  record: { all: leadersPcs, some: ['colleaguesPc'] },
  words: { all: ownPcs },
  tabs: { all: ownPcs },
  file: { all: companysPcs },
  home: { some: ownPcs },
  browser: { some: ownPcs },
  push: { all: companysPcs },
  vapid: { all: companysPcs },
} as const satisfies Record<string, Crossing>;

export type Crosses = keyof typeof crossings;

/** How much of it that device gets, or nothing. */
export function crossesTo(what: string, receiver: Receiver): 'all' | 'some' | 'ticked' | undefined {
  const crossing: Crossing | undefined = Object.hasOwn(crossings, what) ? crossings[what as Crosses] : undefined;
  return (['all', 'some', 'ticked'] as const).find((extent) => crossing?.[extent]?.includes(receiver));
}

/** What people are told that such a device gets. */
export function toldOf(receiver: Receiver): string[] {
  return Object.entries<Crossing>(crossings).flatMap(([what, { yours, theirs, fromMembers }]) => {
    const part = receiver === 'company' ? fromMembers : theirs;
    const extent = crossesTo(what, receiver);
    return (extent === 'all' ? yours : extent === 'some' ? part : undefined) ?? [];
  });
}

/** What the owner calls such records, if they have a name. */
export function sharedName(kind: string): string | undefined {
  const crossing: Crossing | undefined = Object.hasOwn(crossings, kind) ? crossings[kind as Crosses] : undefined;
  return kind === 'file' || kind === 'home' ? crossings.files.yours : crossing?.yours;
}

/** The tick by which a colleague's PC gets what stands under `ticked`. */
export const plansLabel = 'Works with your AI plans on their PC';

/** PCs with an older version give that to all colleagues' PCs. */
export const tickedSince = '0.3.55';
