import { isSameColor } from "../../shared/colors.ts";
import { classes } from "./classes.ts";
import "./color-swatch-row.css";

interface ColorSwatchRowProps {
  colors: readonly string[];
  /** The chosen colour; one that isn't offered marks no swatch. */
  value: string | undefined;
  onChange(color: string): void;
  /** Names the group: "Project color". */
  label: string;
  /** Begins each swatch's name, the colour follows: "Set project color". */
  swatchLabel: string;
  /** Puts a swatch in front that takes the colour away again, with this name. */
  clearLabel?: string;
  onClear?(): void;
}

export function ColorSwatchRow(props: ColorSwatchRowProps) {
  const { colors, value, onChange, label, swatchLabel, clearLabel, onClear } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own frame and legend
    <div role="group" aria-label={label} className="color-swatch-row">
      {clearLabel && (
        <button
          type="button"
          title={clearLabel}
          aria-label={clearLabel}
          aria-pressed={!value}
          className={classes("color-swatch", "color-swatch-clear", !value && "is-selected")}
          onClick={onClear}
        />
      )}
      {colors.map((color) => {
        const selected = isSameColor(color, value);
        return (
          <button
            key={color}
            type="button"
            title={color}
            aria-label={`${swatchLabel} ${color}`}
            aria-pressed={selected}
            className={classes("color-swatch", selected && "is-selected")}
            style={{ backgroundColor: color }}
            onClick={() => onChange(color)}
          />
        );
      })}
    </div>
  );
}
