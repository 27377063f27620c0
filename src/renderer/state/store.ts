import { useStore } from "zustand";
import { createStore, type StoreApi } from "zustand/vanilla";

/**
 * A small synchronous store. `get()` is always current, so nothing needs a second copy for event handlers; an update
 * that returns the same value tells nobody.
 */
export interface Store<State> {
  get(): State;
  /** Lays a partial record, or what the function makes of the current state, over the state. */
  set(change: Partial<State> | ((state: State) => Partial<State> | State)): void;
  subscribe(listener: (state: State, previous: State) => void): () => void;
  api: StoreApi<State>;
}

export function makeStore<State extends object>(initial: State): Store<State> {
  const api = createStore<State>()(() => initial);
  return {
    get: api.getState,
    set(change) {
      const state = api.getState();
      const patch = typeof change === "function" ? change(state) : change;
      if (patch !== state && !sameFields(state, patch)) api.setState(patch);
    },
    subscribe: api.subscribe,
    api,
  };
}

/** Renders again only when the selected value changes (compared by identity: select single values or kept objects). */
export function useSlice<State, Value>(store: Store<State>, select: (state: State) => Value): Value {
  return useStore(store.api, select);
}

/** A store of one record per id. A missing record reads as the given empty one. */
export interface RecordStore<Value extends object> extends Store<Record<string, Value>> {
  of(id: string | null | undefined): Value;
  patch(id: string, change: Partial<Value> | ((value: Value) => Partial<Value>)): void;
  /** Forgets the records whose id isn't kept. */
  keep(ids: ReadonlySet<string>): void;
}

export function makeRecordStore<Value extends object>(empty: Value): RecordStore<Value> {
  const store = makeStore<Record<string, Value>>({});
  const of = (id: string | null | undefined) => (id ? store.get()[id] : undefined) ?? empty;
  return {
    ...store,
    of,
    patch(id, change) {
      const value = of(id);
      const patch = typeof change === "function" ? change(value) : change;
      if (!sameFields(value, patch)) store.api.setState({ [id]: { ...value, ...patch } });
    },
    keep(ids) {
      const entries = Object.entries(store.get());
      const kept = entries.filter(([id]) => ids.has(id));
      if (kept.length < entries.length) store.api.setState(Object.fromEntries(kept), true);
    },
  };
}

/** One record of a record store, and only its changes; `select` narrows further. */
export function useRecord<Value extends object, Selected = Value>(
  store: RecordStore<Value>,
  id: string | null | undefined,
  select: (value: Value) => Selected = (value) => value as unknown as Selected,
): Selected {
  return useStore(store.api, () => select(store.of(id)));
}

function sameFields<Value extends object>(value: Value, patch: Partial<Value>): boolean {
  return (Object.keys(patch) as (keyof Value)[]).every((key) => Object.is(value[key], patch[key]));
}
