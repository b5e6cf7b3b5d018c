/** The forms that requests and their answers take. Every family file of this folder is written in them. */

/** Answer of every request that can fail. */
export type BridgeResult<Payload extends object = object> =
  ({ ok: true; error?: string } & Payload) | Failure<Payload>;

/** A failure carries its message, a canceled one none; many handlers repeat the payload's keys with empty values. */
export type Failure<Payload extends object = object> = { ok: false; error?: string } & {
  [Key in keyof Payload]?: Payload[Key] | null;
} & FailureFlags;

export interface FailureFlags {
  canceled?: boolean;
  busy?: boolean;
  unavailable?: boolean;
  nativeAlertShown?: boolean;
  signedOut?: boolean;
  offline?: boolean;
  /** Others have saved or deleted the record since this window has read it, so nothing was saved. */
  changedByOthers?: 'changed' | 'deleted';
  shortage?: StockShortage;
  place?: RefusedPlace;
}

/** What of the sent form a refusal is about, so that the window can put the cursor there. */
export interface RefusedPlace {
  /** Of the form, or of one of its lines. */
  field: string;
  /** The number of the line among those that were sent, from 1. */
  line?: number;
  /** The lines that it is one of, where they aren't the form's `rows`. */
  list?: string;
  /** In place of the number: the first line with this material. */
  item?: string;
}

/** The first day on which a save or deletion would leave less than nothing. Today's stock may look enough. */
export interface StockShortage {
  day: string;
  /** In the material's base unit. */
  quantity: number;
  unitName: string;
}

/** Answer of list requests: the records stand under the kind's own key. */
export type ListResult<Key extends string, Item> = BridgeResult<
  { count: number; loading?: false } & Record<Key, Item[]>
>;

/** One request: how many arguments it sends, and, as types only, what goes and what comes back. */
export interface RequestForm<Argument, Answer> {
  readonly args: 0 | 1;
  /** Sent as its truth value. */
  readonly as?: 'boolean';
  /** Never set: they carry the types. */
  readonly argument?: (argument: Argument) => void;
  readonly answer?: () => Answer;
}

export const withoutArgument = <Answer>(): RequestForm<void, Answer> => ({ args: 0 });
/** An argument that may be left out is written `Settings | void`. */
export const withArgument = <Argument, Answer>(): RequestForm<Argument, Answer> => ({ args: 1 });
export const withTruthValue = <Answer>(): RequestForm<unknown, Answer> => ({ args: 1, as: 'boolean' });

export type Requests = Record<string, RequestForm<never, unknown>>;
export type ArgumentOf<Form> = Form extends RequestForm<infer Argument, unknown> ? Argument : never;
export type AnswerOf<Form> = Form extends RequestForm<never, infer Answer> ? Answer : never;

/** One event that the host sends to windows. */
export interface EventForm<Payload> {
  readonly as?: 'boolean' | 'none';
  readonly payload?: () => Payload;
}

export const event = <Payload>(): EventForm<Payload> => ({});
export const truthEvent = (): EventForm<boolean> => ({ as: 'boolean' });
export const eventWithoutPayload = (): EventForm<void> => ({ as: 'none' });

export type Events = Record<string, EventForm<unknown>>;
export type PayloadOf<Form> = Form extends EventForm<infer Payload> ? Payload : never;

/** What a page sees of a family of requests. A page must work without any member, so all are optional. */
export type RequestMembers<Family> = {
  [Name in keyof Family]?: ArgumentOf<Family[Name]> extends void
    ? () => Promise<AnswerOf<Family[Name]>>
    : (argument: ArgumentOf<Family[Name]>) => Promise<AnswerOf<Family[Name]>>;
};

/** What a page sees of events: `onAccountSelected(listener)` answers the way to stop. */
export type EventMembers<Family> = {
  [Name in keyof Family]?: (listener: (payload: PayloadOf<Family[Name]>) => void) => () => void;
};
