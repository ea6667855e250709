interface InputType {
  /** Keys write in it. */
  typed: boolean;
  /** It takes one whole value: how that is written, whatever the page's language is. */
  whole?: string;
  /** Whether what stands there is a secret; "words": what it is called tells, as long as nothing else does. */
  secret: 'always' | 'words' | 'never';
}

const pressed = { typed: false, secret: 'never' } as const;
const named = { typed: true, secret: 'words' } as const;
const plain = { typed: true, secret: 'never' } as const;

/** What both browsers know of a page's inputs by their `type`. */
export const inputTypes = {
  text: named,
  tel: named,
  password: { typed: true, secret: 'always' },
  search: plain,
  email: plain,
  url: plain,
  number: { ...named, whole: 'a number, as 1234.5' },
  range: { typed: false, whole: 'a number, as 1234.5', secret: 'never' },
  color: { typed: false, whole: 'a colour, as #1e90ff', secret: 'never' },
  date: { ...plain, whole: 'year-month-day, as 2027-03-31' },
  time: { ...plain, whole: 'hours and minutes, as 14:30' },
  'datetime-local': { ...plain, whole: 'a date and time, as 2027-03-31T14:30' },
  week: { ...plain, whole: 'a year and week, as 2027-W13' },
  // A card is valid until one.
  month: { ...named, whole: 'year-month, as 2027-03' },
  checkbox: pressed,
  radio: pressed,
  button: pressed,
  submit: pressed,
  reset: pressed,
  image: pressed,
  file: pressed,
  hidden: pressed,
} as const satisfies Record<string, InputType>;

/** As it goes into a page. */
export type InputTypes = Readonly<Record<string, InputType | undefined>>;
