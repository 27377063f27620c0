import type { PairingPageData } from "../../../shared/pages.ts";
import { AppIcon, Button } from "../../../ui/index.ts";
import { mountPage, readPageData } from "../mountPage.tsx";
import "./pairing.css";

const { theme, code } = readPageData<PairingPageData>();

// This window has no bridge: it shows a code that strangers can ask for.
mountPage(
  <main className="pairing">
    <header>
      <AppIcon theme={theme} size={28} />
      <div>
        <span>Vantorel</span>
        <h1>Pair browser</h1>
      </div>
    </header>
    <p>
      Enter this code in your browser
      <output>{code}</output>
    </p>
    <Button onClick={() => window.close()}>Cancel</Button>
  </main>,
);
