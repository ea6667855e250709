/** A field with something in it, as a person reads both. */
export interface FilledField {
  label: string;
  value: string;
  /** It takes several lines of text, or says that it takes a message. */
  long?: true;
  /** It takes files, whose names are the value. */
  file?: true;
}

/**
 * What a step would touch, as far as its effect on others depends on it. Whoever reads a web page, a window or a phone's
 * screen fills in what that tells.
 */
export interface ElementFacts {
  role: string;
  name: string;
  /** The words on what is pressed, where they are others than its name. */
  shown?: string;
  /** The page says so of an element that may be anything. */
  claimsRole?: true;
  /** Without query and fragment. */
  url: string;
  /** The whole address, which nobody is shown. */
  address: string;
  title: string;
  /** When the page was loaded, in milliseconds since 1970. */
  loadedAt: number;
  /** Of buttons alone. */
  inputType?: string;
  /** Of a drop-down: all that can be chosen. */
  options?: { value: string; label: string }[];
  /** In a form, a dialog, or a composer without either. */
  inForm: boolean;
  /** A card is or can be entered on the page, in fields of its own or in a payment service's frame. */
  takesCard: boolean;
  /** It takes several lines of text. */
  focusEditable: boolean;
  /** The name of the form's default button. */
  defaultSubmitName?: string;
  /** Placeholder, label of the form and nearest heading. */
  nearbyText?: string;
  /** What a person reads in the same part of the page, but for what is written in fields of several lines. */
  around: string;
  /** What the form says: to whom, how much, and the text. Secrets are left out. */
  fields: FilledField[];
  /** The same of all the page, where nobody writes a text around the element: its button may stand far from it. */
  pageFields?: FilledField[];
  /** What a person reads on the whole page, but for its footer and for fields of several lines. */
  page?: string;
  /** Short lines and names of pictures with a number in them, wherever they stand: many a saved card is a button. */
  numbers?: string[];
  /** In which the page says that it is written: "de-AT". */
  language?: string;
  /** It shows or hides a part of the page. */
  folds?: true;
  /** The address that a link leads to. */
  leadsTo?: string;
  /** The names of the buttons that may send what stands in a field. */
  buttons?: string[];
  /** It takes a password: neither a code nor what stands on a card. */
  takesPassword?: true;
  /** It takes a code that confirms something, or stands beside such a field. */
  code?: 'own' | 'near';
  /** What is to be paid for, line by line with its price, and the total. */
  cart: string[];
}

/** What a frame says of itself. */
export interface FrameText {
  text: string;
  /** It has fields for a card. */
  takesCard: boolean;
}

/** What a person reads in a frame: a shop's bill, the card, or a mail that is open there. */
export interface FrameWords {
  /** Of its page; empty while it has none. */
  address: string;
  /** Null when nobody could read it: it is still loading, or hangs. */
  text: string | null;
  /** It has fields for a card. */
  takesCard?: true;
}

/** The facts of a web page. Only with those of its frames they say what is not there, such as a total. */
export interface WebFacts extends ElementFacts {
  frames: FrameWords[];
}

/** Names the page that an element is in: a frame or a tab may get another one at any moment. */
export type PageFacts = Pick<ElementFacts, 'address' | 'loadedAt'>;

/** What must still be so when the step runs. */
export type AgreedFacts = Partial<ElementFacts>;
