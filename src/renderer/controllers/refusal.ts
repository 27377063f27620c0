/** Something that the person has to put right first. Its message is a whole line of the log, no prefix needed. */
export class Refusal extends Error {
  /** The part of the dialog that it is about, where there are several. */
  readonly place?: string;

  constructor(message: string, place?: string) {
    super(message);
    this.place = place;
  }
}
