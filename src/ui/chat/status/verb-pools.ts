const words = (text: string) => text.trim().split(/\s+/)

/** Verbs for the status line of a working agent. */
export const VERB_POOLS = {
  working: words(`
    Ambling Baking Basting Beachcombing Blending Boiling Brainstorming Braising Brewing Brooding Browsing Bubbling
    Burrowing Calculating Candying Caramelizing Cerebrating Chewing Chopping Churning Ciphering Cogitating Combing
    Concocting Considering Contemplating Cookin' Cooking Crunching Daydreaming Decanting Deciphering Deducing
    Deliberating Delving Digesting Distilling Dithering Divining Drifting Envisioning Excavating Exploring Fathoming
    Fermenting Fiddling Figuring Finagling Foraging Frothing Gallivanting Garnishing Glazing Gleaning Grokking
    Hatching Head-scratching Hiking Hypothesizing Imagining Incubating Inferring Infusing Investigating Juggling
    Kneading Loitering Marinating Meandering Meditating Mincing Moseying Mulling Musing Navigating Noodling
    Orienteering Percolating Perusing Philosophizing Pickling Plotting Poaching Pondering Pottering Probing
    Prospecting Prowling Puzzling Rambling Reasoning Reckoning Reflecting Roaming Roasting Roving Ruminating
    Rummaging Sauntering Scheming Scouting Seasoning Sifting Simmering Sizzling Sleuthing Speculating Spelunking
    Stargazing Steeping Stewing Stir-frying Stirring Strolling Surveying Theorizing Thinking Tinkering Toasting
    Traipsing Trekking Unravelling Untangling Voyaging Wandering Weighing Whisking Wondering
  `),
  writing: words(`
    Articulating Assembling Boogieing Bopping Braiding Building Carving Chiselling Choreographing Composing
    Conjuring Crafting Crocheting Dancing Doodling Drafting Embroidering Engraving Etching Fashioning Forging
    Foxtrotting Gliding Grooving Hammering Improvising Inking Inscribing Jitterbugging Jiving Jotting Knitting
    Moulding Narrating Painting Penning Phrasing Pirouetting Polishing Quilting Scribbling Sculpting Shaping
    Shimmying Sketching Spinning Stitching Swaying Swinging Tangoing Tap-dancing Twirling Two-stepping Typesetting
    Waltzing Weaving Whittling Wordsmithing
  `),
  warming: words(`
    Aligning Arriving Awakening Booting Bracing Calibrating Charging Connecting Dialling Focusing Gathering Greeting
    Igniting Kindling Limbering Linking Loading Mustering Orienting Preheating Preparing Priming Rallying Readying
    Revving Rising Rousing Settling Spooling Stretching Thawing Tuning Unpacking Waking Yawning
  `),
}

export type VerbKind = keyof typeof VERB_POOLS
