/*
 * Plays two chimes by scheduling oscillators on the Web Audio clock, each chime through one gain
 * node that shapes its volume. The audio context is made at the first chime and shared by later
 * ones, until dispose closes it.
 */
import type { SoundController } from "../app.ts";

interface Chime {
  wave: OscillatorType;
  volume: number;
  attack: number;
  /** Frequency, start and end of each tone, in seconds. */
  tones: [frequency: number, from: number, to: number][];
}

const completed: Chime = {
  wave: "triangle",
  volume: 0.08,
  attack: 0.03,
  tones: [
    [660, 0, 0.16],
    [880, 0.12, 0.32],
  ],
};

const attention: Chime = {
  wave: "sine",
  volume: 0.06,
  attack: 0.02,
  tones: [
    [520, 0, 0.1],
    [740, 0.1, 0.24],
  ],
};

/** Two short synthesised chimes. A page without sound stays silent. */
export function createSound(): SoundController {
  let audio: AudioContext | undefined;

  function play({ wave, volume, attack, tones }: Chime) {
    try {
      if (!audio || audio.state === "closed") audio = new AudioContext();
      if (audio.state === "suspended") audio.resume().catch(() => {});
      const now = audio.currentTime;
      const envelope = audio.createGain();
      envelope.connect(audio.destination);
      // An exponential ramp can't start from or reach zero, so near silence stands in for it.
      envelope.gain.setValueAtTime(0.0001, now);
      envelope.gain.exponentialRampToValueAtTime(volume, now + attack);
      // The fade ends with the last tone listed, so that one has to end latest. For the completed
      // chime the volume peaks at 0.03 s and fades until 0.32 s, while its tones overlap from 0.12
      // to 0.16 s.
      envelope.gain.exponentialRampToValueAtTime(0.0001, now + tones.at(-1)![2]);
      for (const [frequency, from, to] of tones) {
        const tone = audio.createOscillator();
        tone.type = wave;
        tone.frequency.value = frequency;
        tone.connect(envelope);
        tone.start(now + from);
        tone.stop(now + to);
      }
    } catch {
      // No audio here.
    }
  }

  return {
    completed: () => play(completed),
    attention: () => play(attention),
    dispose() {
      audio?.close().catch(() => {});
      audio = undefined;
    },
  };
}
