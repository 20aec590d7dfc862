/** Given names from all over the world. */
export const HUMAN_AGENT_NAMES = names(`
  Aarav Abbas Abebe Abena Abeni Abimbola Abiodun Achieng Adaeze Adama Adebayo Adeola Aditi Adjoa Adnan Adriana
  Advik Adwoa Afia Afolabi Agnieszka Agus Aida Aigul Aino Aisha Aishwarya Aiyana Ajay Akamu Akash Akello Akemi
  Akihiro Akiko Akin Akinyi Akio Akosua Akshay Alani Alasdair Alejandro Aleksandra Alemayehu Alika Alina Alistair
  Almaz Alondra Altan Amadi Amadou Amahle Amal Amihan Amina Aminata Amir Amit Anahi Ananya Anaru Anders Andrea
  Anele Anh Anika Anil Anjali Anne-Marie Annika Anong Anoush Ansh Antonia Anushka Aoi Aoife Aparna Araceli Arash
  Arjun Arman Armen Asante Asha Ashenafi Asif Aslan Asuka Aung Aurora Avigail Axel Ayaka Ayana Ayanda Ayele Ayla
  Ayo Ayodele Ayomide Ayu Ayumi Aziza Babajide Babak Bahar Bahati Baozhai Batu Bayarmaa Bayu Beatrix Beatriz
  Bekele Benicio Bilal Bina Biniam Binta Bjorn Bogdan Bohdan Bolanle Bolin Bongani Branka Brigitte Bronwyn Budi
  Bukola Bunga Bushra Busisiwe Callum Camila Camilo Carlos Carmen Catalina Cedric Celine Ceren Chandra Chanthou
  Chaska Chayton Chenguang Chidi Chihiro Chike Chinedu Chinwe Chioma Chipo Chisomo Chiyo Chunhua Ciara Clemens
  Clio Consuelo Cormac Cosima Cyrus Dagny Daichi Daiki Daisuke Dakota Dalia Dalila Dalisay Damilola Damir Danica
  Daphne Dara Davit Dawei Deepa Deepak Defne Delun Devika Dewi Dhruv Dilara Dilip Dimitri Divya Dolores Dragan
  Dyani Eduardo Eero Eitan Ejike Eka Elena Elias Elif Eloise Emeka Emiko Emil Emiliano Emre Emrys Enkhtuya Enzo
  Esi Esteban Estela Etienne Eunji Ewa Fabian Fabiana Fadhili Faisal Farhan Farid Faris Fatima Fatou Fatoumata
  Felipe Feng Fergus Fernanda Finn Fleur Flor Florian Folasade Fouad Francesca Freya Frida Fumiko Fumnanya
  Funmilayo Gading Gael Gauri Gautam Gayatri Genet Georgios Gerda Ghada Giang Gilberto Gino Girish Girma Gopal
  Graciela Greta Guadalupe Guillermo Guiying Gustavo Gwen Hadi Haile Halona Hamid Hamisi Hamza Hana Haneul Hanna
  Harini Harsha Haruka Haruto Hector Hedda Heidi Helena Hemi Henrik Hideki Hikaru Hilda Hina Hinata Hinemoa Hiroko
  Hiroshi Hitomi Hoa Huda Huong Hyejin Hyun Iain Idris Idunn Ifeoma Ifunanya Ignacio Ikaika Ikenna Iman Imran
  Indah Ines Ingrid Intan Ioana Irina Isagani Ishaan Ishani Isileli Itsuki Itzel Ivana Ivo Ivonne Jabari Jabulani
  Jacira Jaehyun Jaewon Jaime Jamal Jamila Jarek Jasper Javier Jaya Jelani Jelena Jiahui Jihoon Jing Jisoo Jiwoo
  Jiyeon Joaquin Johan Jonas Jorge Juana Julieta Junko Junseo Jurgen Jyoti Kabir Kaede Kaimana Kaito Kaja Kalani
  Kaleo Kalina Kalpana Kamal Kamaria Kamau Kang Kanoa Kanya Kaori Kapono Karan Karel Katarina Katya Kavita Kavya
  Kaya Kazuki Keahi Keala Keiko Kekoa Kenji Kenta Keoni Kerem Khadija Khalid Khalil Khanh Khin Kiano Kiet Kiran
  Kiri Kirsten Kishore Kiyoshi Klara Klaus Kofi Kotone Kusuma Kwabena Kwaku Kwame Kwasi Kyoko Lakshmi Lale Lalita
  Lan Lars Lata Latifa Leandro Leif Leilani Lena Lerato Leticia Lien Liesel Ligaya Lihua Liling Lina Linh Lixin
  Lorenzo Lourdes Luca Lwazi Madhav Madhuri Magda Magnus Mahesh Mai Makena Makoto Malaika Malee Malia Manaia
  Manami Mandla Manish Manjula Manuela Marcel Marcelo Margot Marisol Marko Maryam Masato Masego Mateo Matilda
  Matteo Mauricio Mayumi Meera Megumi Meihui Meiling Mekonnen Melaku Melati Mercedes Michiko Midori Miguel Mika
  Milena Milos Mina Minato Mingzhu Minh Minjun Minseo Mirela Mitsuki Miyuki Mohan Mohini Mpho Mukesh Musa Mutya
  Mwangi Nabil Nadia Nadja Nahima Nalini Nanami Nandi Nandini Naoki Naoko Naran Narong Nashoba Nasrin Natsuki
  Naveen Nayeli Nazanin Neema Neha Ngaio Ngozi Nguyet Niamh Nicanor Nikolai Nilima Nils Nima Niran Nita Nitin
  Njeri Nkosana Nneka Noelani Nokomis Nomsa Nomvula Noriko Nosipho Nour Nuray Ochieng Octavio Odette Ofelia Okoro
  Oksana Olabisi Olaf Oluchi Olumide Omar Omari Omid Onyeka Orla Osamu Osei Oskar Osman Osvaldo Ousmane Oyuun
  Paavo Padma Pania Paola Parvin Pavel Pedro Peleke Petra Philippa Phuong Pieter Pooja Pradeep Pranav Prasad
  Prasert Priya Putri Qiang Quyen Radek Radha Rafaela Ragnar Rahul Rajesh Rakesh Ramesh Ramiro Rania Rashid Raul
  Ravi Refilwe Reiko Renata Reyansh Reza Rhiannon Ricardo Rina Rithy Ritu Rocio Rodrigo Rohan Rohini Roisin Rolf
  Rosalia Roxana Rudo Rupa Rustam Ryota Sachiko Sachin Sadiq Safiya Sahana Sahar Sakari Sakura Salim Salma
  Salvador Samir Samira Sanaa Sandeep Sanghoon Sanjar Santiago Saoirse Sari Satoshi Saurabh Sayuri Sebastian Sekou
  Selam Selim Senait Seojun Seoyeon Sergio Shani Shanti Shaoqing Shashi Shinji Shiori Shira Shirin Shizuka Shreya
  Sibusiso Siddharth Sigrid Silke Simone Sinead Sinta Sione Siphiwe Sipho Smita Sofia Soledad Somchai Somsak
  Sonali Sopheap Sora Soraya Soren Stefan Stellan Subira Suda Sudha Sujata Sumin Sunhee Sunil Sunita Svetlana
  Swati Tadeusz Taeyang Tafari Taiwo Takumi Tala Tallulah Tamar Tamati Tandi Tara Taras Tariq Tariro Tarun Tatiana
  Tavake Tavita Tehya Tendai Tetsuya Thabo Thandiwe Thanh Thao Thea Themba Thiago Thuy Tiare Tien Tiina Timur
  Tinashe Titilayo Tomas Tomoko Toshiro Tove Trang Trisha Tsehay Tsetseg Tsubasa Tuan Tuba Tui Tumelo Ulrike Uma
  Umut Unathi Usha Uzoma Vaea Valeria Vani Varun Vera Vicente Vidya Viggo Vijay Vikram Viliami Vilma Violeta Vivek
  Wafa Walid Wanda Wangari Wanjiru Wapasha Wayan Weimin Wenling Wenona Wikitoria Winona Wojciech Wulan Wyanet
  Xiang Xiaoming Ximena Xuan Yaa Yannick Yara Yash Yasuko Yawen Yejin Yesenia Yijun Yohannes Yoko Yolanda Yonas
  Yoshiko Youngho Yuda Yukiko Yuma Yuna Yuri Yusuf Yuto Yuxuan Zahara Zahra Zainab Zaki Zalika Zandile Zaw Zawadi
  Zdenka Zeynep Zhihao Ziad Ziyi Zodwa Zofia Zola Zoltan Zoraida Zuberi Zuri
`)

/** People of science and computing first, then words of their trades. */
export const NERDY_AGENT_NAMES = names(`
  Abel Agnesi Al-Khwarizmi Alhazen Ampère Anning Archimedes Aryabhata Avogadro Babbage Backus Banneker Bardeen
  Bernoulli Bhabha Bohr Boltzmann Boole Bose Brahmagupta Burnell Cantor Carnot Cauchy Cerf Chandrasekhar
  Chien-Shiung-Wu Codd Copernicus Curie D'Alembert Dalton Darwin Dedekind Descartes Dijkstra Dirac Doudna
  Eddington Edison Einstein Engelbart Erdős Euclid Euler Faraday Fermat Fermi Feynman Fibonacci Fourier Franklin
  Galileo Galois Gauss Germain Gibbs Gödel Goodall Grace-Hopper Halley Hamilton Hamming Hawking Heisenberg
  Helmholtz Herschel Hertz Hilbert Hoare Hodgkin Hubble Huffman Humboldt Hypatia Jacobi Kapitza Katherine-Johnson
  Kepler Kernighan Khayyam Kleene Knuth Kolmogorov Kovalevskaya Lagrange Lamarr Lamport Landau Laplace Lavoisier
  Leavitt Leibniz Linnaeus Liskov Lorentz Lovelace Mandelbrot Markov Mary-Jackson Maxwell McCarthy McClintock
  Meitner Mendel Mendeleev Minkowski Mirzakhani Naur Needham Neumann Newton Nightingale Noether Oppenheimer
  Pasteur Pauli Penrose Perlman Planck Poincaré Ptolemy Pythagoras Raman Ramanujan Riemann Ritchie Rubin
  Rutherford Sagan Salam Schrödinger Shannon Somerville Tao Tarski Thales Thompson Tu-Youyou Turing Vavilov Weyl
  Wiener Wirth Yukawa Zhang-Heng Zuse

  Abacus Albedo Aldebaran Algorithm Allocator Altair Andromeda Ångström Antimatter Aphelion Argon Array Assembler
  Asymptote Async Axiom Axion Backprop Baryon Becquerel Benzene Betelgeuse Bijection Bismuth Bitmap Bitmask
  Bitwise Boolean Bootstrap Boson Buffer Byte Bytecode Cache Candela Carbon Cassiopeia Catalyst Cathode Celsius
  Cepheid Checksum Cipher Closure Cobalt Codec Compiler Coroutine Cosine Cosmos Coulomb Covalent Cursor Daemon
  Datagram Debugger Decibel Deque Derivative Eclipse Eigenvalue Electron Ellipse Endian Enzyme Epoch Epsilon
  Equinox Erlenmeyer Ethernet Exoplanet Factorial Farad Fermion Firmware Fractal Fullerene Functor Furlong Gallium
  Ganymede Gigabyte Gluon Googol Graphene Graviton Gray Grep Hadron Hash Heliosphere Helium Henry Hexadecimal
  Higgs Hyperbola Hypervisor Hypotenuse Indium Integer Integral Iridium Isomer Isomorphism Isotope Iterator Joule
  Kaon Kelvin Kernel Krypton Kuiper Lambda Lemma Lepton Lexer Ligand Linker Lithium Logarithm Loopback Lumen Lux
  Magnetar Mainframe Manifold Matrix Meson Metadata Microcode Middleware Möbius Modem Modulo Monad Muon Mutex
  Nebula Neon Neutrino Neutron Nibble Nova Octahedron Octet Ohm Oort Opcode Osmium Packet Palladium Parabola
  Parallax Parsec Parser Pascal Perihelion Permutation Phonon Photon Pion Pipeline Pipette Plasma Plasmon Pointer
  Polaris Polymer Polynomial Positron Preon Proton Pulsar Quark Quasar Quaternion Qubit Queue Quicksort Radian
  Radium Recursion Redshift Refactor Regex Rigel Runtime Scalar Scheduler Secant Semaphore Shader Siemens Sievert
  Sigma Simplex Sirius Socket Soliton Solstice Spinor Stack Steradian Subnet Supernova Syntax Syzygy Tachyon
  Tangent Tauon Tensor Tesla Theorem Thread Titan Titanium Token Tokenizer Topology Torus Transistor Trie Tuple
  Unicode Unix Vector Vega Vertex Volt Watt Weber Xenon Zenith Zeta Zettabyte Zirconium
`)

export const FUN_WORKER_NAMES = names(`
  Kludge Spike Sendit Yolo Gonzo Rascal Fizz Turbo Blitz Whiz Zippy Dash Flash Bolt Spark Pixel Glitch Whoops Oops
  Fumble Bumble Stumble Tumble Bonk Boop Beep Zoom Vroom Whoosh Kapow Bazinga Whammo Kaboom Zinger Doozy Honcho
  Moxie Gumption Grit Pluck Hustle Grind Crunch Hack Forge Crank Wrangle Monkey Bandit Rogue Maverick Rebel
  Drifter Roamer Scooter Skipper Sparky Chippy Scrappy Snappy Jazzy Dizzy Fuzzy Buzzy Gizmo Widget Gadget Sprocket
  Cog Rivet Nut Toggle Lever Ratchet Wrench Hammer Chisel Anvil Bellows Dynamo Piston Turbine Boiler Furnace
  Crucible Rocket Comet Meteor Asteroid Orbit Launchpad Payload Thruster Afterburner Nitro Overdrive Warp
  Hyperdrive Ludicrous Plaid Ridiculous Absurd Chaotic Frenzy Mayhem Pandemonium Ruckus Hullabaloo Brouhaha
  Shenanigan Tomfoolery Mischief Hijinks Antic Caper Escapade Lark Romp Shindig Hoedown Jamboree Fiesta Bonanza
  Jackpot Windfall Goldmine Motherlode
`)

export const FUN_REVIEWER_NAMES = names(`
  NitPick BikeShed Pedantic Gatekeep Scrutiny Verdict Gavel Tribunal Examiner Inspector Auditor Reviewer Assessor
  Appraiser Evaluator Adjudicator Arbiter Referee Umpire Judge Critic Pundit Oracle Sage Sentinel Guardian
  Watchdog Lookout Scout Ranger Marshal Sheriff Deputy Constable Warden Keeper Steward Curator Librarian Archivist
  Scholar Professor Maestro Virtuoso Connoisseur Sommelier Gourmand Epicure Savant Maven Guru Sensei Mentor Tutor
  Proctor Monitor Prefect Captain Admiral Commander Chancellor Magistrate Consul Senator Tribune Censor Quaestor
  Legate Praetor Ombuds Advocate Counsel Barrister Solicitor Notary Clerk Registrar Comptroller Superintendent
  Supervisor Foreperson Stevedore Dockhand Dispatcher Controller Moderator Dean Provost Rector Principal Director
  Watcher Observer Witness Analyst Detective Sleuth Hawkeye Eagle-Eye Surveyor Verifier Validator Spotter Tracker
  Pathfinder Navigator Pilot Helm Purser Bosun Coxswain Skipper Commodore Docent Fellow Custodian Chamberlain
  Majordomo Factotum Attaché Envoy Emissary Diplomat
`)

function names(text: string): readonly string[] {
  return text.trim().split(/\s+/)
}
